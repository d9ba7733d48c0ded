#pragma once

#include "settings/form/SettingsForm.h"
#include "wire/CLIToolLink.h"

#include <QCoroTask>

class QPushButton;

/// Whether `brin` is on the PATH, and the button that puts it there or takes it away.
class CLISettingsSection final : public SettingsForm {
public:
    explicit CLISettingsSection(CLIToolLink link);

private:
    void refreshStatus();
    QCoro::Task<> askAndInstall();
    void tell(const CLIToolLink::Outcome &outcome);

    CLIToolLink m_link;
    bool m_isInstalled = false;
    ChangingView *m_status;
    QPushButton *m_button;
};
