#include "ai/chat/answer/AICodeCard.h"

#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/controls/Badge.h"
#include "ui/controls/CopyButton.h"
#include "ui/controls/SecondClick.h"
#include "ui/controls/TextField.h"
#include "ui/controls/WrappingLabel.h"

#include <QPainter>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QtMath>

using namespace DesignTokens;

namespace {

constexpr int headerHeight = 34;
constexpr int codePadding = 8;
constexpr int mostLines = 12;
constexpr int narrowestWithIcons = 280;

Badge *makeBadge(const ProposedQuery &query)
{
    const QString text = query.language == AIQueryLanguage::mongoShell ? "MONGO SHELL"
        : query.dialect == DatabaseType::postgresql                    ? "PGSQL"
                                                                       : rawValue(query.dialect).toUpper();
    auto *badge = new Badge(
        text,
        std::array { Color::accent, Color::secondaryLabel, Color::warning, Color::error }.at(size_t(query.safety)));
    badge->setToolTip(
        std::array { "Only reads", "May do more than read", "Changes data", "Changes or removes the structure" }.at(
            size_t(query.safety)));
    return badge;
}

}

AICodeCard::AICodeCard(const QueryActions &actions)
    : Card(Color::textBackground),
      m_header(new QHBoxLayout),
      m_insert(makeSmallButton("Insert")),
      m_run(makeSmallButton("Run")),
      m_code(new TextField<QPlainTextEdit>),
      m_doubt(new WrappingLabel({}, Font::caption(), Color::secondaryLabel))
{
    auto *copy = new CopyButton("Copy", [this] { return m_query->code; });
    copy->setFlat(true);
    m_insert->setFlat(true);
    m_run->setDefault(true);
    ignoreSecondClick(m_insert);
    ignoreSecondClick(m_run);
    m_header->setContentsMargins(Metric::gap, 0, 2, 0);
    m_header->addStrut(headerHeight);
    m_header->addStretch();
    for (QPushButton *button : std::initializer_list<QPushButton *> { copy, m_insert, m_run }) {
        button->setFont(Font::captionMedium());
        button->setIconSize({ 12, 12 });
        button->setFocusPolicy(Qt::TabFocus);
        m_header->addWidget(button);
    }
    connect(m_insert, &QPushButton::clicked, this, [this, insert = actions.insert] { insert(m_query->code); });
    connect(m_run, &QPushButton::clicked, this, [this, run = actions.run] { run(m_query->code); });

    m_doubt->setContentsMargins(codePadding, 0, codePadding, codePadding);
    m_code->setAccessibleName("Query");
    m_code->setReadOnly(true);
    m_code->setUndoRedoEnabled(false);
    m_code->setFont(Font::monoSmall());
    m_code->setLineWrapMode(QPlainTextEdit::NoWrap);
    m_code->setFrameShape(QFrame::NoFrame);
    m_code->setFocusPolicy(Qt::ClickFocus);
    m_code->document()->setDocumentMargin(codePadding);
    // Queued, as a new height can uncover a longer line and so change the range again.
    connect(m_code->horizontalScrollBar(), &QScrollBar::rangeChanged, this, &AICodeCard::fitCodeHeight,
            Qt::QueuedConnection);

    auto *column = flushColumn(this);
    // The code's square ground stays clear of the round corners.
    column->setContentsMargins(3, 0, 3, 3);
    column->setSpacing(2);
    column->addLayout(m_header);
    column->addWidget(m_code);
    column->addWidget(m_doubt);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
}

void AICodeCard::setQuery(const ProposedQuery &query, bool isGrowing, const QString &doubt)
{
    const auto before = std::exchange(m_query, query);
    if (!before || before->safety != query.safety || before->language != query.language) {
        delete std::exchange(m_badge, makeBadge(query));
        m_header->insertWidget(0, m_badge);
    }
    // While a SELECT grows, it is not always one that could run.
    const bool isOffered = doubt.isEmpty();
    m_run->setVisible(isOffered && (query.isRunnable || (isGrowing && before && m_run->isVisibleTo(this))));
    m_insert->setVisible(isOffered);
    for (QPushButton *button : { m_insert, m_run }) {
        button->setEnabled(isOffered && !isGrowing);
        button->setToolTip(isGrowing ? "The query is not complete" : "");
    }
    m_doubt->setText("Only to be copied. " + doubt);
    m_doubt->setVisible(!isOffered);
    if (before && query.code.startsWith(before->code)) {
        QTextCursor end(m_code->document());
        end.movePosition(QTextCursor::End);
        end.insertText(query.code.mid(before->code.size()));
    } else {
        m_code->setPlainText(query.code);
    }
    fitCodeHeight();
}

void AICodeCard::fitCodeHeight()
{
    const int lines = std::min(m_code->blockCount(), mostLines);
    const int lineHeight = qCeil(QFontMetricsF(m_code->font()).height());
    const int bar = m_code->horizontalScrollBar()->maximum() > 0 ? Metric::scrollBar : 0;
    m_code->setVerticalScrollBarPolicy(m_code->blockCount() > mostLines ? Qt::ScrollBarAlwaysOn
                                                                        : Qt::ScrollBarAlwaysOff);
    m_code->setFixedHeight(lines * lineHeight + 2 * codePadding + 1 + bar);
}

void AICodeCard::paintEvent(QPaintEvent *event)
{
    Card::paintEvent(event);
    QPainter painter(this);
    painter.setClipRect(0, 0, width(), headerHeight);
    Look::drawPanel(painter, rect(), Color::hover.withAlpha(0.03), Qt::transparent, Metric::cardRadius);
    painter.fillRect(0, headerHeight - 1, width(), 1, QColor(Color::separator));
}

void AICodeCard::resizeEvent(QResizeEvent *)
{
    const bool hasRoom = width() >= narrowestWithIcons;
    if (hasRoom == m_insert->icon().isNull()) {
        m_insert->setIcon(hasRoom ? symbol("text.insert") : QIcon());
        m_run->setIcon(hasRoom ? symbol("play.fill", Color::accentFillText) : QIcon());
    }
}
