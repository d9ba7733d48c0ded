#include "ai/chat/panel/ChatHeader.h"

#include "ai/chat/panel/AIChatModelPicker.h"
#include "ai/chat/panel/GroundButton.h"
#include "ai/service/context/AIAssistantContext.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/overlays/Popover.h"

#include <QToolButton>

using namespace DesignTokens;

ChatHeader::ChatHeader()
    : BNThemedView(Color::windowBackground, Qt::BottomEdge),
      m_connection(new ElidedLabel({}, Font::footnoteMedium())),
      m_model(new ElidedLabel({}, Font::footnoteMedium(), Color::secondaryLabel)),
      m_modelButton(new GroundButton("Choose AI provider and model", Color::surface, Color::separator))
{
    m_connection->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    QVBoxLayout *titles = flushColumn();
    titles->setSpacing(1);
    titles->addStretch();
    titles->addWidget(new Label("AI Assistant", Font::bodySemibold()));
    titles->addWidget(m_connection);
    titles->addStretch();

    QHBoxLayout *modelRow = flushRow(m_modelButton);
    modelRow->setContentsMargins(7, 4, 5, 4);
    modelRow->setSpacing(4);
    modelRow->addWidget(m_model);
    modelRow->addWidget(new SymbolView("chevron.down", Color::secondaryLabel, 10));
    m_modelButton->setMaximumWidth(150);
    QToolButton *newConversation = makeSymbolButton("plus.circle", "Start a new conversation");
    QToolButton *close = makeSymbolButton("xmark", "Close panel");

    setFixedHeight(58);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(16, 0, Metric::gap, 0);
    row->setSpacing(4);
    row->addWidget(new SymbolView("sparkles", Color::accent, 14));
    row->addSpacing(4);
    row->addLayout(titles, 1);
    row->addWidget(m_modelButton, 0, Qt::AlignVCenter);
    row->addWidget(newConversation);
    row->addWidget(close);

    connect(m_modelButton, &QAbstractButton::clicked, this, &ChatHeader::showModelPicker);
    connect(newConversation, &QAbstractButton::clicked, this, &ChatHeader::newConversationRequested);
    connect(close, &QAbstractButton::clicked, this, &ChatHeader::closeRequested);
}

void ChatHeader::showConnection(const AIAssistantContext &context)
{
    // That of SQLite is a path.
    const QString name = context.databaseName().section('/', context.databaseType() == DatabaseType::sqlite ? -1 : 0);
    m_connection->setText(context.isConnected()
                              ? rawValue(context.databaseType()) + " · " + (name.isEmpty() ? "—" : name)
                              : "not connected");
    m_connection->setColor(context.isConnected() ? Color::secondaryLabel : Color::tertiaryLabel);
}

void ChatHeader::setConfiguration(const AIConfiguration &configuration)
{
    m_configuration = configuration;
    const AIProviderType provider = configuration.selectedProvider;
    QString model = configuration.model(provider).trimmed();
    if (model.isEmpty())
        model = AIConfiguration::defaultModel(provider);
    m_model->setText(rawValue(provider).remove(" CLI") + " · " + (model.isEmpty() ? "default" : model));
}

void ChatHeader::setLoading(bool isLoading) { m_modelButton->setEnabled(!isLoading); }

void ChatHeader::showModelPicker()
{
    auto *picker = new AIChatModelPicker(m_configuration);
    auto *popover = new Popover(picker, Popover::Kind::Arrow, this);
    popover->setAttribute(Qt::WA_DeleteOnClose);
    popover->layout()->setSizeConstraint(QLayout::SetFixedSize);
    connect(picker, &AIChatModelPicker::applied, this, &ChatHeader::modelChosen);
    connect(picker, &AIChatModelPicker::finished, popover, &QWidget::close);
    popover->showAt(m_modelButton, m_modelButton->rect());
    picker->setFocus();
}
