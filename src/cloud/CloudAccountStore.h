#pragma once

#include "cloud/CloudAccount.h"
#include "cloud/CloudProject.h"

#include <QCoroTask>
#include <QObject>

/// The linked accounts, and the projects last listed for each. Making it reads one file, and nothing else.
class CloudAccountStore final : public QObject {
    Q_OBJECT
public:
    /// Loads the accounts: from `storagePath`, else from the program's own cloud-accounts.json.
    explicit CloudAccountStore(const std::optional<QString> &storagePath = {}, QObject *parent = nullptr);

    /// In the order of linking.
    const QList<CloudAccount> &accounts() const;
    /// Nothing until they have been listed in this run.
    std::optional<QList<CloudProject>> projects(const QUuid &accountID) const;
    /// Answers from memory.
    bool hasSavedPassword(const CloudProject &project) const;
    void forgetPassword(const CloudProject &project);

    /// Lists the projects anew, unless that is under way. The outcome is the account's status.
    void refresh(const QUuid &accountID);
    /// The same while the projects are unknown and the account needs no new sign-in. For whoever comes to show them.
    void refreshIfUnknown(const QUuid &accountID);

signals:
    /// Of an account, its projects or their saved passwords.
    void changed();
};
