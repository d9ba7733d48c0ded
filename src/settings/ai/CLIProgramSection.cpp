#include "settings/ai/CLIProgramSection.h"

#include "ai/service/AISettings.h"
#include "platform/waiting/Await.h"
#include "settings/form/SettingField.h"
#include "ui/feedback/Spinner.h"
#include "ui/controls/InlineButton.h"
#include "ui/overlays/PathPanel.h"

#include <QMenu>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

static constexpr auto defaultModelTitle = "CLI default";

CLIProgramSection::CLIProgramSection(AIProviderType program, AIChoices choices)
    : SettingsCard(rawValue(program)),
      m_program(program),
      m_choices(std::move(choices)),
      m_path(program == AIProviderType::claudeCLI ? &AIConfiguration::claudeCLIPath : &AIConfiguration::codexCLIPath),
      m_status(new ChangingView),
      m_foundPath(makeLiteral({}))
{
    addModelRow(program == AIProviderType::claudeCLI ? &AIConfiguration::claudeCLIModel
                                                     : &AIConfiguration::codexCLIModel);

    auto *refresh = new QPushButton("Refresh");
    connect(refresh, &QPushButton::clicked, this, [this] { launch(refreshCLIStatus(true)); });
    m_status->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    addRow({ m_status, refresh });
    addDetail({ m_foundPath });

    addPathRows();
    addRow({ makeNote(
        "Brindle sends your schema, request, AI conversation, and a current query or database error when asking "
        "for a fix through your CLI account. Query-result rows and connection credentials are not "
        "automatically included.") });
    launch(refreshCLIStatus(false));
}

void CLIProgramSection::addModelRow(AIChoices::Text model)
{
    SettingField *field = m_choices.makeField(model, defaultModelTitle);
    QToolButton *suggest = makeSymbolButton("chevron.down", "Choose a suggested model");
    auto *menu = new QMenu(suggest);
    for (const QString &name : suggestedModels(m_program)) {
        menu->addAction(name.isEmpty() ? defaultModelTitle : name, this, [=, this] {
            field->commit();
            m_choices.set(model, name);
        });
    }
    connect(suggest, &QToolButton::clicked, menu,
            [=] { menu->popup(suggest->mapToGlobal(suggest->rect().bottomLeft())); });
    addRow("Model:", { field, suggest });
}

void CLIProgramSection::addPathRows()
{
    auto *disclosure = new DisclosureButton("Advanced");
    addRow({ disclosure, nullptr });

    SettingField *field = m_choices.makeField(m_path, "Automatic");
    field->setAccessibleName("Executable");
    field->setMaximumWidth(QWIDGETSIZE_MAX);
    connect(field, &QLineEdit::editingFinished, this, [this] {
        if (m_choices.current().*m_path != m_probedPath)
            launch(refreshCLIStatus(true));
    });
    auto *choose = new QPushButton("Choose…");
    connect(choose, &QPushButton::clicked, this, [this] { chooseCLIExecutable(); });
    QWidget *row = addDetail({ field, choose });
    row->hide();
    connect(disclosure, &QPushButton::clicked, row, [=] {
        row->setVisible(row->isHidden());
        disclosure->setUnfolded(!row->isHidden());
    });
}

void CLIProgramSection::chooseCLIExecutable()
{
    auto *panel = new PathPanel(this, "Choose " + title(), QDir::homePath());
    panel->setFilter(panel->filter() | QDir::Hidden);
    panel->setLabelText(QFileDialog::Accept, "Choose");
    connect(panel, &QFileDialog::fileSelected, this, [this](const QString &chosen) {
        m_choices.set(m_path, QFileInfo(chosen).canonicalFilePath());
        launch(refreshCLIStatus(true));
    });
    panel->open();
}

QCoro::Task<> CLIProgramSection::refreshCLIStatus(bool forceRefresh)
{
    const auto stop = m_probe.begin();
    m_probedPath = m_choices.current().*m_path;
    m_status->setContent(makeRow({ new Spinner, nullptr }));
    m_foundPath->parentWidget()->hide();
    const auto status = co_await awaitFor(this, m_choices.service().cliStatus(m_program, forceRefresh));
    if (stop.stop_requested() || !status)
        co_return;
    // An unsuitable program has a version too, which would not say what is wrong with it.
    const QString text = status->message.value_or(status->version.value_or("Not detected"));
    m_status->setContent(status->isAvailable ? makeNote("checkmark.circle.fill", text, Color::success)
                                             : makeNote("xmark.circle.fill", text, Color::error));
    m_foundPath->setText(status->path.value_or(""));
    m_foundPath->parentWidget()->setVisible(status->path.has_value());
}
