#pragma once

#include "platform/waiting/LatestRequest.h"
#include "settings/form/SettingsForm.h"

#include <QCoroTask>
#include <QFuture>

struct KnownHostEntry;

/// The SSH hosts that Brindle trusts. Those of its own file can be removed; the user's own file is only shown.
class SSHSettingsView final : public SettingsForm {
public:
    SSHSettingsView();

private:
    QCoro::Task<> loadEntries();
    QWidget *makeAppHostsCard(const QList<KnownHostEntry> &entries);
    QCoro::Task<> removeIfConfirmed(QFuture<bool> answer, std::function<void()> remove);

    ChangingView *m_hosts;
    LatestRequest m_loading;
};
