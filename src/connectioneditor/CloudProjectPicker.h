#pragma once

#include "cloud/CloudAccountStore.h"

#include <QWidget>

class QVBoxLayout;

/// The editor's page "Cloud Account": the linked accounts with their projects, followed live. It asks for a sign-in
/// through `brindleStartCloudLink`.
class CloudProjectPicker final : public QWidget {
    Q_OBJECT
public:
    /// Has the store list the projects that it does not know yet.
    explicit CloudProjectPicker(CloudAccountStore &store, QWidget *parent = nullptr);

signals:
    void projectChosen(const CloudProject &project);

private:
    void showAccounts();
    void makeAccounts();
    QWidget *makeAccountCard(const CloudAccount &account);
    QWidget *makeProjectButton(const CloudProject &project);

    CloudAccountStore &m_store;
    QVBoxLayout *m_column;
    QWidget *m_accounts = nullptr;
};
