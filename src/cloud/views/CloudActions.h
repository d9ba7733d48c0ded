#pragma once

#include "cloud/CloudAccountStore.h"

#include <QSet>

class ConnectionManager;
class QWidget;
class ToastManager;
struct CloudProjectLogin;

/// What the user can do with cloud accounts and their projects, with the sheets, alerts and toasts that go with it.
/// It answers `brindleStartCloudLink` and `brindleOpenCloudProject`.
class CloudActions final : public QObject {
    Q_OBJECT
public:
    /// It lives as long as `view`, in which it shows its toasts, and over whose window its sheets.
    CloudActions(CloudAccountStore &store, ConnectionManager &connections, QWidget *view);

    /// Signs in through the browser. `forcePromptLogin` asks for the login form even where somebody is signed in.
    void startCloudLink(bool forcePromptLogin);
    /// Tries the project's saved password, or asks for one, and leaves a saved connection. It opens no session.
    void openCloudProject(const CloudProject &project);
    /// Adds a saved connection, untested and without a password.
    void pin(const CloudProject &project);
    void forgetPassword(const CloudProject &project);
    /// Where no key ring is, it only takes the account off the list, after asking.
    void disconnectAccount(const QUuid &accountID);

signals:
    /// Nobody can sign in before the settings name an application.
    void applicationNeeded();

private:
    QWidget *windowInUse() const;
    QCoro::Task<> link(bool forcePromptLogin);
    QCoro::Task<> disconnect(QUuid accountID);
    QCoro::Task<> alertOnFailure(QString title, QCoro::Task<> work);
    QCoro::Task<> open(CloudProject project, CloudProvider provider);
    QCoro::Task<bool> connectWithSavedPassword(CloudProject project);
    QCoro::Task<> askForPassword(CloudProject project, CloudProvider provider);
    QCoro::Task<> attemptConnect(CloudProject project, CloudProjectLogin login, std::stop_token stop);
    QCoro::Task<> savePasswords(Connection connection, CloudProject project, CloudProjectLogin login);

    CloudAccountStore &m_store;
    ConnectionManager &m_connections;
    QWidget *m_view;
    ToastManager *m_toasts;
    /// The identifiers of the projects that are being tried or asked about.
    QSet<QString> m_opening;
};
