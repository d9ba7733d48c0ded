#include "settings/integrations/IntegrationsSettingsView.h"

#include "settings/SettingsPane.h"
#include "settings/integrations/CLISettingsSection.h"
#include "settings/integrations/MCPSettingsView.h"
#include "settings/integrations/SSHSettingsView.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SegmentedPicker.h"
#include "wire/MCPInstaller.h"

IntegrationsSettingsView::IntegrationsSettingsView(const CLIToolLink &link, const MCPInstaller &installer)
{
    const QList<SettingsPane> sections {
        { "Command Line", "terminal", [link] { return new CLISettingsSection(link); } },
        { "MCP Server", "network", [installer] { return new MCPSettingsView(installer); } },
        { "SSH Hosts", "lock.shield", [] { return new SSHSettingsView; } },
    };
    QStringList titles;
    for (const SettingsPane &section : sections)
        titles << section.title;
    auto *picker = new SegmentedPicker(titles);
    picker->setAccessibleName("Integration");
    for (int index = 0; index < sections.size(); ++index)
        picker->setSegmentIcon(index, symbol(sections[index].symbolName));
    add(makeRow({ nullptr, picker, nullptr }));

    auto *content = new ChangingView;
    add(content);
    const auto showSection = [=](int index) { content->setContent(sections[index].make()); };
    connect(picker, &SegmentedPicker::picked, this, showSection);
    showSection(0);
}
