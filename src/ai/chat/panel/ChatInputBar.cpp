#include "ai/chat/panel/ChatInputBar.h"

#include "ai/chat/panel/GroundButton.h"
#include "platform/Settings.h"
#include "platform/text/Characters.h"
#include "ui/FocusOrder.h"
#include "ui/controls/SecondClick.h"
#include "ui/look/Symbols.h"
#include "ui/controls/TextField.h"

#include <QAbstractTextDocumentLayout>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QTextEdit>
#include <QtMath>

using namespace DesignTokens;

static const SettingKey<QString> unsentQuestion { "unsentQuestion" };

static QAbstractButton *makeRoundButton(const QString &name, DynamicColor fill, const QString &symbolName,
                                        int symbolSize)
{
    constexpr int diameter = 24;
    auto *button = new GroundButton(name, fill, Color::clear, diameter / 2);
    button->setFixedSize(diameter, diameter);
    button->setToolTip(name);
    button->setIcon(symbol(symbolName, Color::accentFillText));
    button->setIconSize({ symbolSize, symbolSize });
    return button;
}

ChatInputBar::ChatInputBar()
    : m_field(new TextField<QTextEdit>),
      m_bringsLastQuery(new QCheckBox("with your last query")),
      m_send(makeRoundButton("Send", Color::accentFill, "arrow.up", 14)),
      m_stop(makeRoundButton("Stop generating", Color::dangerFill, "stop.fill", 10))
{
    m_field->setAccessibleName("AI query input");
    m_field->setPlaceholderText("Ask about your data…");
    m_field->setFont(Font::body());
    m_field->setAcceptRichText(false);
    m_field->setTabChangesFocus(true);
    m_field->setFrameShape(QFrame::NoFrame);
    m_field->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_field->viewport()->setAutoFillBackground(false);
    setTextMargin(*m_field->document(), 0);
    m_field->installEventFilter(this);
    setFocusProxy(m_field);
    setFocusPolicy(Qt::ClickFocus);

    setRadius(14);
    m_bringsLastQuery->setFont(Font::caption());
    m_bringsLastQuery->setFocusPolicy(Qt::TabFocus); // a click leaves the keyboard in the field
    m_bringsLastQuery->installEventFilter(this);
    m_bringsLastQuery->hide();
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(12, Metric::gap, Metric::gap, Metric::gap);
    column->setSpacing(4);
    auto *row = new QHBoxLayout;
    column->addLayout(row);
    column->addWidget(m_bringsLastQuery, 0, Qt::AlignLeft);
    row->setSpacing(Metric::gap);
    row->addWidget(m_field, 1, Qt::AlignVCenter);
    row->addWidget(m_send, 0, Qt::AlignBottom);
    row->addWidget(m_stop, 0, Qt::AlignBottom);
    m_send->setEnabled(false);
    setLoading(false);
    fitHeight();

    connect(m_field->document()->documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
            &ChatInputBar::fitHeight);
    connect(m_field, &QTextEdit::textChanged, this, [this] { m_send->setEnabled(!m_field->document()->isEmpty()); });
    connect(m_bringsLastQuery, &QCheckBox::clicked, this, [this](bool isChosen) { m_choice = isChosen; });
    connect(m_send, &QAbstractButton::clicked, this, &ChatInputBar::requestSend);
    connect(m_stop, &QAbstractButton::clicked, this, &ChatInputBar::stopRequested);
    m_field->setPlainText(settings().value(unsentQuestion));
}

ChatInputBar::~ChatInputBar() { settings().setValue(unsentQuestion, m_field->toPlainText()); }

void ChatInputBar::setLastQuery(const QString &query, bool hasFailed)
{
    if (std::exchange(m_lastQuery, query) != query) {
        m_choice.reset();
        m_bringsLastQuery->setVisible(!query.trimmed().isEmpty());
        m_bringsLastQuery->setToolTip(beginningOf(query));
    }
    m_hasFailed = hasFailed;
    showChoice();
}

void ChatInputBar::showChoice() { m_bringsLastQuery->setChecked(m_choice.value_or(m_hasFailed)); }

void ChatInputBar::clear()
{
    m_field->clear();
    m_choice.reset();
    showChoice();
}

void ChatInputBar::giveBack(const QString &text, bool bringsLastQuery)
{
    if (!m_field->document()->isEmpty())
        return;
    m_field->setPlainText(text);
    m_field->moveCursor(QTextCursor::End);
    m_choice = bringsLastQuery;
    showChoice();
}

void ChatInputBar::requestSend() { emit sendRequested(m_field->toPlainText(), m_bringsLastQuery->isChecked()); }

void ChatInputBar::setLoading(bool isLoading)
{
    for (const QWidget *button : { m_send, m_stop })
        handOverKeyboard(button, [this] { return m_field; });
    setMeansStop(m_send, isLoading);
    m_send->setVisible(!isLoading);
    m_stop->setVisible(isLoading);
}

bool ChatInputBar::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)
        setColors(Color::surface, event->type() == QEvent::FocusIn ? Color::accentBorder : Color::separator);
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride)
        return false;
    const auto *key = static_cast<QKeyEvent *>(event);
    if ((key->key() != Qt::Key_Return && key->key() != Qt::Key_Enter) || key->modifiers() & Qt::ShiftModifier)
        return false;
    // Accepted as an override, Ctrl+Return comes here instead of running the editor's query.
    event->accept();
    if (event->type() == QEvent::KeyPress)
        requestSend();
    return true;
}

void ChatInputBar::fitHeight()
{
    const int line = qCeil(QFontMetricsF(m_field->font()).height());
    m_field->setFixedHeight(std::clamp(qCeil(m_field->document()->size().height()), line, 4 * line));
}
