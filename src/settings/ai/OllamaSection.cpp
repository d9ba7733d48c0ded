#include "settings/ai/OllamaSection.h"

#include "platform/waiting/Await.h"
#include "settings/ai/OllamaModels.h"
#include "settings/form/SettingControls.h"
#include "settings/form/SettingField.h"
#include "ui/controls/CodeLabel.h"
#include "ui/controls/CopyButton.h"
#include "ui/feedback/Spinner.h"

#include <QToolButton>

using namespace DesignTokens;

static constexpr auto pullCommand = "ollama pull llama3.2";

static QWidget *makeCommandRow(const QString &command)
{
    auto *text = new CodeLabel(command);
    text->setWordWrap(false);
    auto *copy = new CopyButton("Copy", [command] { return command; });
    copy->setToolTip("Copy command");
    return makeRow({ text, copy, nullptr });
}

OllamaSection::OllamaSection(AIChoices choices)
    : SettingsCard("Ollama"),
      m_choices(std::move(choices)),
      m_endpoint(m_choices.makeField(&AIConfiguration::ollamaEndpoint, AIConfiguration().ollamaEndpoint)),
      m_modelControl(new ChangingView),
      m_help(new ChangingView)
{
    QToolButton *refreshButton = makeSymbolButton("arrow.clockwise", "Refresh model list");
    addRow("Endpoint:", { m_endpoint });
    addRow("Model:", { m_modelControl, refreshButton });
    addDetail({ m_help })->hide();

    const auto refresh = [this] { launch(refreshOllamaModels()); };
    m_typingPause.setSingleShot(true);
    m_typingPause.setInterval(500);
    connect(&m_typingPause, &QTimer::timeout, this, refresh);
    connect(m_endpoint, &QLineEdit::textEdited, this, [this] {
        m_fetch.stop();
        m_typingPause.start();
    });
    connect(m_endpoint, &QLineEdit::returnPressed, this, refresh);
    connect(refreshButton, &QToolButton::clicked, this, refresh);
    refresh();
}

QCoro::Task<> OllamaSection::refreshOllamaModels()
{
    const auto stop = m_fetch.begin();
    m_typingPause.stop();
    m_endpoint->commit();
    m_modelControl->setContent(
        makeRow({ new Spinner, new Label("Loading models…", Font::caption(), Color::secondaryLabel) }));
    try {
        const QStringList names = co_await awaitFor(this, fetchOllamaModels(m_choices.current().ollamaServer(), stop));
        if (!stop.stop_requested())
            applyOllamaModels(names);
    } catch (const std::exception &) {
        if (stop.stop_requested())
            co_return;
        showOutcome(new Label("Ollama not reachable", Font::caption(), Color::error),
                    makeColumn({ makeNote("Ollama isn't running. Install it from ollama.com, then start it:"),
                                 makeCommandRow("ollama serve"), makeNote("Then pull a model:"),
                                 makeCommandRow(pullCommand) }));
    }
}

void OllamaSection::applyOllamaModels(const QStringList &names)
{
    if (names.isEmpty()) {
        return showOutcome(new Label("No models installed", Font::caption(), Color::warning),
                           makeColumn({ makeNote("No models found. Pull one with:"), makeCommandRow(pullCommand) }));
    }
    const QString saved = m_choices.current().ollamaModel;
    const std::optional<QString> listed = listedOllamaModel(names, saved);
    m_choices.set(&AIConfiguration::ollamaModel, listed.value_or(names.first()));
    const QString notice = QString("‘%1’ isn’t installed — switched to ‘%2’.").arg(saved, names.first());
    showOutcome(makeModelPicker(names),
                listed || saved.isEmpty() ? nullptr
                                          : makeNote("exclamationmark.triangle.fill", notice, Color::warning));
}

QWidget *OllamaSection::makeModelPicker(const QStringList &names)
{
    QComboBox *picker = makeComboBox();
    picker->setAccessibleName("Model:");
    picker->setFixedWidth(220);
    picker->addItems(names);
    const auto showModel = [this, picker] {
        picker->setPlaceholderText(m_choices.current().ollamaModel);
        picker->setCurrentIndex(picker->findText(m_choices.current().ollamaModel));
    };
    showModel();
    connect(&m_choices.service(), &AIService::configurationChanged, picker, showModel);
    connect(picker, &QComboBox::textActivated, this,
            [this](const QString &name) { m_choices.set(&AIConfiguration::ollamaModel, name); });
    return picker;
}

void OllamaSection::showOutcome(QWidget *modelControl, QWidget *help)
{
    m_modelControl->setContent(modelControl);
    m_help->setContent(help);
    m_help->parentWidget()->setVisible(help);
}
