#pragma once

#include "cloud/views/CloudActions.h"
#include "connections/ConnectionManager.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "platform/UUID.h"
#include "support/CloudService.h"
#include "support/KeyRing.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QDialog>

/// The store and the actions in an empty window.
class CloudTest : public testing::Test {
protected:
    /// Again for a restart.
    void start()
    {
        window.emplace();
        store.emplace();
        actions = new CloudActions(*store, connections, &*window);
        showAndActivate(&*window);
    }

    CloudAccount account() const { return store->accounts().at(0); }
    CloudProject project(int index = 0) const { return store->projects(account().id).value().at(index); }

    CloudAccountStatus refresh()
    {
        store->refresh(account().id);
        EXPECT_TRUE(eventually([this] { return account().status != CloudAccountStatus::refreshing; }));
        return account().status;
    }

    [[nodiscard]] bool comesToSay(const QString &part) const
    {
        return eventually([&] { return !visibleTexts(&*window).filter(part).isEmpty(); });
    }

    /// Waits for an alert, closes it and gives its title and text.
    QString takeAlert() const
    {
        EXPECT_TRUE(eventually([this] { return findButton(&*window, "OK"); }));
        const QString text = visibleTexts(waitForSheet()).join(": ");
        clickButton(&*window, "OK");
        return text;
    }

    static QString accountsFile() { return applicationSupportFolder() + "/cloud-accounts.json"; }
    static QString secretName(const QUuid &accountID, const QString &name)
    {
        return "cloud." + uuidText(accountID) + '.' + name;
    }

    ConnectionManager connections;
    std::optional<CloudAccountStore> store;
    std::optional<QWidget> window;
    CloudActions *actions = nullptr;
};
