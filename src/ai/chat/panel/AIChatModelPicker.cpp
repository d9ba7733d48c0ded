#include "ai/chat/panel/AIChatModelPicker.h"

#include "ai/service/AISettings.h"
#include "ai/service/providers/CLIProvider.h"
#include "platform/process/CLIProcess.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

using namespace DesignTokens;
using enum AIProviderType;

static QString placeholderFor(AIProviderType provider)
{
    switch (provider) {
    case claudeCLI:
    case codexCLI: return "CLI default";
    case ollama: return "Installed Ollama model";
    case custom: return "Model identifier";
    default: return AIConfiguration::defaultModel(provider);
    }
}

static QHBoxLayout *titledRow(const QString &title, std::initializer_list<QWidget *> controls)
{
    auto *label = new Label(title, Font::body(), Color::secondaryLabel);
    label->setFixedSize(64, Metric::controlHeight);
    QHBoxLayout *row = flushRow();
    row->addWidget(label);
    for (QWidget *control : controls)
        row->addWidget(control, 1);
    return row;
}

AIChatModelPicker::AIChatModelPicker(AIConfiguration initialConfiguration)
    : m_initialConfiguration(std::move(initialConfiguration)),
      m_provider(new QComboBox),
      m_model(new QLineEdit),
      m_claudeChoices(makeQuickChoices(claudeCLI)),
      m_codexChoices(makeQuickChoices(codexCLI)),
      m_apply(new QPushButton("Apply"))
{
    for (const AIProviderType each : allCases<AIProviderType>())
        m_provider->addItem(rawValue(each));
    m_provider->setCurrentIndex(int(m_initialConfiguration.selectedProvider));
    m_provider->setAccessibleName("Provider");
    m_model->setAccessibleName("Model identifier");
    m_apply->setDefault(true);
    auto *cancel = new QPushButton("Cancel");
    QHBoxLayout *buttons = flushRow();
    buttons->addWidget(cancel);
    buttons->addStretch();
    buttons->addWidget(m_apply);

    setFixedWidth(320);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addWidget(new Label("AI model", Font::headline()));
    column->addLayout(titledRow("Provider", { m_provider }));
    column->addLayout(titledRow("Model", { m_model }));
    column->addWidget(m_claudeChoices);
    column->addWidget(m_codexChoices);
    column->addLayout(buttons);
    setFocusProxy(m_provider);

    connect(m_provider, &QComboBox::currentIndexChanged, this, &AIChatModelPicker::showProvider);
    connect(m_model, &QLineEdit::textChanged, this, [this] { m_apply->setEnabled(isModelAcceptable()); });
    connect(cancel, &QPushButton::clicked, this, &AIChatModelPicker::finished);
    connect(m_apply, &QPushButton::clicked, this, [this] {
        emit applied(provider(), m_model->text());
        emit finished();
    });
    showProvider();
}

AIProviderType AIChatModelPicker::provider() const { return AIProviderType(m_provider->currentIndex()); }

void AIChatModelPicker::showProvider()
{
    const AIProviderType chosen = provider();
    m_model->setText(m_initialConfiguration.model(chosen));
    m_model->setPlaceholderText(placeholderFor(chosen));
    m_claudeChoices->setVisible(chosen == claudeCLI);
    m_codexChoices->setVisible(chosen == codexCLI);
    m_apply->setEnabled(isModelAcceptable());
}

QWidget *AIChatModelPicker::makeQuickChoices(AIProviderType provider)
{
    auto *choices = new QWidget;
    auto *row = flushRow(choices);
    row->setSpacing(4);
    row->addStretch();
    for (const QString &model : suggestedModels(provider)) {
        QPushButton *button = makeSmallButton(model.isEmpty() ? "CLI default" : model);
        button->setFont(Font::caption());
        button->setFlat(true);
        connect(button, &QPushButton::clicked, this, [this, model] { m_model->setText(model); });
        row->addWidget(button);
    }
    return choices;
}

bool AIChatModelPicker::isModelAcceptable() const
{
    if (provider() == ollama)
        return !m_model->text().trimmed().isEmpty();
    try {
        CLIProvider::validatedModel(m_model->text());
        return true;
    } catch (const CLIProviderError &) {
        return false;
    }
}
