#include "settings/integrations/CLISettingsSection.h"

#include "platform/waiting/Await.h"
#include "ui/look/Symbols.h"
#include "ui/overlays/Alerts.h"
#include "ui/overlays/Sheet.h"

#include <QPushButton>

using namespace DesignTokens;

static void addValue(SettingsCard *card, const QString &title, const QWidgetList &value)
{
    auto *label = new Label(title, Font::body(), Color::secondaryLabel);
    label->setFixedWidth(56);
    card->addRow(QWidgetList { label } + value);
}

static void addStatus(SettingsCard *card, const QString &text, DynamicColor color)
{
    Label *status = makeNote(text, Color::label);
    status->setFont(Font::body());
    addValue(card, "Status:", { new SymbolView("circle.fill", color, 10), status });
}

static QWidget *makeStatusCard(const std::optional<CLIToolLink::Installed> &installed)
{
    auto *card = new SettingsCard("Command Line Tool");
    if (!installed) {
        addStatus(card, "Not Installed", Color::secondaryLabel);
    } else if (installed->foreignTarget) {
        addStatus(card, "Installed (points to " + *installed->foreignTarget + ')', Color::systemOrange);
    } else {
        addStatus(card, "Installed", Color::systemGreen);
        addValue(card, "Path:", { makeLiteral(installed->path, Font::code(), Color::label) });
        addValue(card, "Usage:", { makeLiteral("brin .", Font::code(), Color::label) });
    }
    card->addRow({ makeNote(
        installed ? "The 'brin' command auto-detects ORM configs (Prisma, Drizzle, Eloquent, Rails, Django, TypeORM, "
                    "Sequelize, Knex) and opens Brindle connected to your database."
                  : "Install 'brin' in your PATH to auto-detect ORM configs and open Brindle from the terminal.") });
    return card;
}

CLISettingsSection::CLISettingsSection(CLIToolLink link)
    : m_link(std::move(link)),
      m_status(new ChangingView),
      m_button(new QPushButton)
{
    add(m_status);
    add(makeRow({ m_button, nullptr }));
    connect(m_button, &QPushButton::clicked, this,
            [this] { m_isInstalled ? tell(m_link.uninstallCLITool()) : launch(askAndInstall()); });
    refreshStatus();
}

void CLISettingsSection::refreshStatus()
{
    const auto installed = m_link.installed();
    m_isInstalled = installed.has_value();
    m_status->setContent(makeStatusCard(installed));
    m_button->setText(installed ? "Uninstall Command Line Tool" : "Install Command Line Tool");
}

QCoro::Task<> CLISettingsSection::askAndInstall()
{
    Sheet *question = Sheet::alert("terminal", CLIToolLink::questionTitle, CLIToolLink::questionText, window());
    connect(question->addButton("Cancel"), &QPushButton::clicked, question, &QDialog::reject);
    connect(question->addDefaultButton("Install"), &QPushButton::clicked, question, &QDialog::accept);
    if (co_await awaitFor(this, openAndAwait(question, alwaysSo)))
        tell(m_link.installCLITool());
}

void CLISettingsSection::tell(const CLIToolLink::Outcome &outcome)
{
    refreshStatus();
    if (!outcome.succeeded)
        return showAlert(this, outcome.title, outcome.text);
    Sheet::notice("terminal", outcome.title, outcome.text, window())->open();
}
