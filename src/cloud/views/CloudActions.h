#pragma once

#include "cloud/CloudAccountStore.h"

class ConnectionManager;
class QWidget;

/// What the user can do with cloud accounts and their projects, with the sheets, alerts and toasts that go with it.
/// It answers `brindleStartCloudLink` and `brindleOpenCloudProject`.
class CloudActions final : public QObject {
public:
    /// It lives as long as `window`, over which it shows things.
    CloudActions(CloudAccountStore &store, ConnectionManager &connections, QWidget *window);

    /// Signs in through the browser. `forcePromptLogin` asks for the login form even where somebody is signed in.
    void startCloudLink(bool forcePromptLogin);
    /// Tries the project's saved password, or asks for one, and leaves a saved connection. It opens no session.
    void openCloudProject(const CloudProject &project);
    /// Adds a saved connection, untested and without a password.
    void pin(const CloudProject &project);
    void disconnectAccount(const QUuid &accountID);
};
