#include "ai/chat/answer/MessageViews.h"

#include "ai/chat/answer/AIChatMarkdownView.h"
#include "ai/chat/answer/AIInlineQueryResultView.h"
#include "ai/chat/answer/ChatText.h"
#include "ui/Commands.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SecondClick.h"
#include "ui/controls/WrappingLabel.h"
#include "ui/feedback/Spinner.h"

#include <QPushButton>

using namespace DesignTokens;
using Phase = AIInlineExecutionState::Phase;

namespace {

QWidget *makeMarkedLine(QWidget *mark, QWidget *text)
{
    auto *line = new QWidget;
    auto *row = flushRow(line);
    row->setSpacing(6);
    row->addWidget(mark, 0, Qt::AlignTop);
    row->addWidget(text, 1);
    return line;
}

QWidget *makeErrorLine(const QString &message, const QFont &font)
{
    auto *text = new ChatText(font, Color::error);
    text->setPlain(errorExcerpt(message));
    auto *mark = new SymbolView("exclamationmark.circle", Color::error, font.pixelSize());
    mark->setFixedHeight(QFontMetrics(font).height());
    return makeMarkedLine(mark, text);
}

QWidget *withWayToSettings(QWidget *error)
{
    auto *advice = new ChatText(Font::small(), Color::secondaryLabel);
    advice->setPlain("Set up a provider under AI in Settings, or choose another with the button at the top.");
    QPushButton *button = makeSmallButton("Open Settings…");
    QObject::connect(button, &QPushButton::clicked, button, [] { dispatchCommand(Command::settings); });
    auto *view = new QWidget;
    auto *column = flushColumn(view);
    column->setSpacing(Metric::gap);
    column->addWidget(error);
    column->addWidget(advice);
    column->addWidget(button, 0, Qt::AlignLeft);
    return view;
}

QWidget *makeRunningLine(const QString &delay, const QueryActions &actions)
{
    QPushButton *stop = makeSmallButton("Stop");
    stop->setFocusPolicy(Qt::TabFocus);
    ignoreSecondClick(stop);
    QObject::connect(stop, &QPushButton::clicked, stop, actions.stop);
    auto *line = new QWidget;
    auto *row = flushRow(line);
    row->setSpacing(6);
    row->addWidget(new Spinner(14));
    row->addWidget(
        new WrappingLabel(delay.isEmpty() ? "Running query…" : delay, Font::caption(), Color::secondaryLabel), 1);
    row->addWidget(stop);
    return line;
}

/// Which of an answer's queries has run.
QWidget *makeQueryLine(const ChatMessage &message)
{
    const QString &code = message.execution.code;
    const QStringList codes = codeIn(parseAnswer(message.content));
    const QString number = codes.size() > 1 ? QString("Query %1: ").arg(codes.indexOf(code) + 1) : QString();
    return new ElidedLabel(number + code.simplified(), Font::monoSmall(), Color::secondaryLabel);
}

/// Null while there is nothing to show.
QWidget *makeOutcome(const ChatMessage &message, const QueryActions &actions)
{
    switch (message.execution.phase) {
    case Phase::running: return makeRunningLine(message.execution.delay, actions);
    case Phase::failure: return makeErrorLine(*message.execution.result.error, Font::caption());
    case Phase::success: return new AIInlineQueryResultView(message.execution.result, message.chart);
    case Phase::idle: break;
    }
    return nullptr;
}

QWidget *makeRunArea(const ChatMessage &message, const QueryActions &actions)
{
    QWidget *outcome = makeOutcome(message, actions);
    if (!outcome)
        return nullptr;
    auto *area = new QWidget;
    auto *column = flushColumn(area);
    column->setSpacing(6);
    if (const QString &name = message.execution.elsewhere; !name.isEmpty())
        column->addWidget(new ElidedLabel("Run on the connection " + name, Font::captionMedium(), Color::warning));
    if (!message.query)
        column->addWidget(makeQueryLine(message));
    column->addWidget(outcome);
    return area;
}

}

UserMessageView::UserMessageView(const ChatMessage &message)
{
    constexpr int widestText = 206;
    auto *text = new ChatText;
    text->setPlain(message.content);
    text->fitWidth(widestText);
    auto *bubble = new Card;
    bubble->setRadius(12);
    stackFlush(bubble, { text });
    if (message.bringsLastQuery)
        bubble->layout()->addWidget(new Label("with your last query", Font::caption(), Color::secondaryLabel));
    bubble->layout()->setContentsMargins(12, 10, 12, 10);
    auto *row = flushRow(this);
    row->addStretch();
    row->addWidget(bubble);
}

AIMessageView::AIMessageView(DatabaseType dialect, QueryActions actions)
    : m_actions(std::move(actions)),
      m_connection(new ElidedLabel({}, Font::captionMedium(), Color::warning)),
      m_status(new ChatText(Font::body(), Color::secondaryLabel)),
      m_text(new AIChatMarkdownView(dialect, m_actions))
{
    stackFlush(this, { m_connection, m_status, m_text });
    layout()->setSpacing(10);
}

void AIMessageView::setMessage(const ChatMessage &message)
{
    auto *column = static_cast<QBoxLayout *>(layout());
    m_connection->setText("From the connection " + message.elsewhere);
    m_connection->setVisible(!message.elsewhere.isEmpty());
    const QString status = message.executionStatusText();
    m_status->setPlain(status);
    m_status->setVisible(!status.isEmpty());

    const bool hasText = !QStringView(message.content).trimmed().isEmpty();
    m_text->setSource(hasText ? message.content : QString(), message.extent);
    m_text->setVisible(hasText);

    // A query and an error are the end of an answer, and never change.
    const int belowText = column->indexOf(m_text) + 1;
    if (message.query && !m_card) {
        column->insertWidget(belowText, m_card = new AICodeCard(m_actions));
        m_card->setQuery(*message.query);
    }
    if (!message.failure.isEmpty() && !m_error) {
        m_error = makeErrorLine(message.failure, Font::body());
        column->insertWidget(belowText, message.pointsToSettings ? withWayToSettings(m_error) : m_error);
    }
    showExecution(message);
    setVisible(hasText || m_card || m_error);
}

void AIMessageView::showExecution(const ChatMessage &message)
{
    if (std::exchange(m_execution, message.execution) == message.execution)
        return;
    if (m_runArea) {
        m_runArea->hide();
        m_runArea->deleteLater(); // it may hold the button that was clicked
    }
    m_runArea = makeRunArea(message, m_actions);
    if (!m_runArea)
        return;
    layout()->addWidget(m_runArea);
    m_runArea->show(); // the layout would do so later
    emit runShown(m_runArea);
}
