#include "settings/integrations/MCPSettingsView.h"

#include "settings/form/SettingControls.h"
#include "ui/look/Symbols.h"
#include "wire/MCPInstaller.h"
#include "wire/MCPServerConfig.h"

#include <QPushButton>

using namespace DesignTokens;

namespace {

using ClientResult = MCPInstaller::ClientResult;
using enum MCPInstaller::ClientStatus;

QWidget *makeResultRow(const ClientResult &result)
{
    const auto row = [&result](const char *symbolName, DynamicColor symbolColor, DynamicColor textColor) {
        Label *status = makeNote(result.statusText(), textColor);
        status->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
        return makeRow({ new SymbolView(symbolName, symbolColor), new Label(result.name, Font::bodyMedium()), status });
    };
    switch (result.status) {
    case configured: return row("checkmark.circle.fill", Color::success, Color::success);
    case alreadyDone: return row("checkmark.circle", Color::success, Color::secondaryLabel);
    case failed: return row("xmark.circle.fill", Color::error, Color::error);
    default: return row("minus.circle", Color::secondaryLabel, Color::secondaryLabel);
    }
}

QWidget *makeResultList(const QList<ClientResult> &results)
{
    QWidgetList lines;
    for (const ClientResult &result : results)
        lines << makeResultRow(result);
    if (std::ranges::count(results, configured, &ClientResult::status)) {
        lines << makeNote("arrow.clockwise", "Restart your AI assistant to activate the connection.",
                          Color::secondaryLabel);
    } else if (std::ranges::count(results, alreadyDone, &ClientResult::status)) {
        lines << makeNote("checkmark.seal", "All detected clients are already configured.", Color::success);
    }
    return makeColumn(lines);
}

void showWhile(SettingKey<bool> key, QWidget *widget)
{
    followSetting(key, widget, [widget](bool isOn) { widget->setVisible(isOn); });
}

}

MCPSettingsView::MCPSettingsView(const MCPInstaller &installer)
{
    SettingsCard *card = addCard("MCP Server");
    card->addRow({ makeCheckBox(mcpEnabled, "Enable MCP Server") });
    card->addDetail(
        { makeNote("Allows AI agents (Claude Code, Cursor, VS Code) to access your database through Brindle.") });
    showWhile(mcpEnabled, addSecurityCard());
    showWhile(mcpEnabled, addClientCard(installer));
}

QWidget *MCPSettingsView::addSecurityCard()
{
    SettingsCard *card = addCard("Security");
    card->addRow({ makeCheckBox(mcpAllowWrites, "Allow write operations") });
    QWidget *warning = makeNote("exclamationmark.triangle", "AI agents can INSERT, UPDATE, DELETE, and modify schema.",
                                Color::warning);
    showWhile(mcpAllowWrites, card->addDetail({ warning }));

    const MCPServerConfig config = MCPServerConfig::load();
    const StepperRange timeouts { MCPServerConfig::shortestTimeoutSeconds, MCPServerConfig::longestTimeoutSeconds, 5 };
    card->addRow("Max rows:", { makeStepper(mcpMaxRowLimit, config.maxRowLimit, { 100, 10'000, 100 }) });
    card->addRow("Timeout:", { makeStepper(mcpQueryTimeoutSeconds, config.queryTimeoutSeconds, timeouts, "s") });
    return card;
}

QWidget *MCPSettingsView::addClientCard(const MCPInstaller &installer)
{
    auto *install = new QPushButton(symbol("arrow.down.circle", Color::accentFillText), "Install MCP Server");
    install->setDefault(true);
    SettingsCard *card = addCard("AI Client Configuration");
    card->addRow({ makeNote("Configure your AI coding assistants to use Brindle as a database tool."), install });

    auto *results = new ChangingView;
    QWidget *resultRow = card->addRow({ results });
    resultRow->hide();
    connect(install, &QPushButton::clicked, this, [=] {
        results->setContent(makeResultList(installer.installAll()));
        resultRow->show();
    });
    return card;
}
