#include "drift/views/DriftCardView.h"

#include "drift/views/DriftControls.h"
#include "drift/views/DriftTexts.h"
#include "platform/text/CountText.h"
#include "ui/look/BNThemedView.h"
#include "ui/Layouts.h"
#include "ui/MenuItems.h"
#include "ui/look/Symbols.h"
#include "ui/TextRun.h"
#include "ui/controls/Badge.h"
#include "ui/controls/WrappingLabel.h"

#include <QAbstractButton>
#include <QContextMenuEvent>
#include <QMenu>
#include <QStylePainter>
#include <QTextDocumentFragment>

using namespace DesignTokens;

namespace {

constexpr int inset = 12;
/// Where the table's name and the sentences begin.
constexpr int textIndent = inset + Metric::icon + Metric::gap;

DynamicColor colorOf(DriftDirection direction)
{
    switch (direction) {
    case DriftDirection::codeAhead: return Color::systemGreen;
    case DriftDirection::dbAhead: return Color::systemRed;
    case DriftDirection::diverged: return Color::systemBlue;
    }
}

class DriftDiffSentenceView final : public WrappingLabel {
public:
    explicit DriftDiffSentenceView(const DriftItem &item) : m_color(colorOf(driftDirection({ item })))
    {
        // Rich text takes this from the label; else "!=" in a predicate would turn into one sign.
        QFont unshaped = font();
        unshaped.setStyleStrategy(QFont::PreferNoShaping);
        setFont(unshaped);
        setTextFormat(Qt::RichText);
        setText(differenceSentenceHTML(item));
        setAccessibleName(QTextDocumentFragment::fromHtml(text()).toPlainText());
        setContentsMargins(textIndent, 6, inset, 6);
        // Two keys or indexes on the same columns may differ in the rest only.
        setToolTip(plainToolTip(definitionText(item)));
    }

private:
    void paintEvent(QPaintEvent *event) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), m_color.withAlpha(0.04));
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(QColor(m_color));
        painter.drawEllipse(QPointF(inset + Metric::icon / 2, contentsRect().top() + fontMetrics().height() / 2.0), 4,
                            4);
        painter.end();
        Label::paintEvent(event);
    }

    DynamicColor m_color;
};

}

/// Checked while the card is open.
class DriftCardView::Header final : public QAbstractButton {
public:
    explicit Header(const QString &tableName) : tableName(tableName)
    {
        setCheckable(true);
        setFixedHeight(40);
        setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
        QHBoxLayout *row = flushRow(this);
        row->setContentsMargins(0, 0, Metric::gap, 0);
        row->addStretch();
        row->addWidget(fix);
    }

    void setState(const State &state)
    {
        m_summary = differenceSummary(state.items);
        m_direction = driftDirection(state.items);
        fix->setPhase(state.fixState.phase);
        fix->setHidden(state.command.isForCopying);
        setAccessibleName("Table " + tableName + ", " + counted(state.items.size(), "difference") + ", "
                          + directionLabel(m_direction));
        update();
    }

    const QString tableName;
    FixControl *const fix = new FixControl(FixControl::Scope::table);

private:
    void paintEvent(QPaintEvent *) override
    {
        QStylePainter painter(this);
        drawSymbol(painter, { inset, 0, Metric::icon, height() }, isChecked() ? "chevron.down" : "chevron.right",
                   Color::secondaryLabel, 14);

        const QString direction = directionLabel(m_direction);
        QRect badge({}, Badge::sizeFor(direction));
        badge.moveCenter(rect().center());
        badge.moveRight((fix->isHidden() ? width() : fix->x()) - inset);
        Badge::draw(painter, badge, direction, colorOf(m_direction));

        QRect room(textIndent, 0, badge.left() - Metric::gap - textIndent, height());
        drawRun(painter, room, tableName, Font::monospaced(13, QFont::DemiBold), Color::label);
        room.adjust(inset, 0, 0, 0);
        drawRun(painter, room, m_summary, Font::body(), Color::secondaryLabel);

        if (hasFocus()) {
            QStyleOptionFocusRect focus;
            focus.initFrom(this);
            painter.drawPrimitive(QStyle::PE_FrameFocusRect, focus);
        }
    }

    QString m_summary;
    DriftDirection m_direction = DriftDirection::diverged;
};

class DriftCardView::Details final : public BNThemedView {
public:
    Details() : BNThemedView(Color::clear, Qt::TopEdge)
    {
        auto *below = new QVBoxLayout;
        below->setContentsMargins(inset, Metric::gap, inset, Metric::gap);
        below->setSpacing(Metric::gap);
        below->addWidget(m_failure);
        below->addWidget(m_disclosure);
        QVBoxLayout *column = flushColumn(this);
        column->addLayout(m_sentences);
        column->addLayout(below);
    }

    void setState(const State &state)
    {
        if (!std::ranges::equal(state.items, m_items, {}, &DriftItem::id, &DriftItem::id)) {
            m_items = state.items;
            while (m_sentences->count() > 0)
                delete m_sentences->itemAt(0)->widget();
            for (const DriftItem &item : state.items)
                m_sentences->addWidget(new DriftDiffSentenceView(item));
        }
        m_failure->setMessage(state.fixState.failure());
        m_disclosure->setCommand(state.command.text);
    }

private:
    QList<DriftItem> m_items;
    QVBoxLayout *m_sentences = flushColumn();
    DriftMessageBox *m_failure = new DriftMessageBox(this);
    CommandDisclosure *m_disclosure = new CommandDisclosure;
};

DriftCardView::DriftCardView(const QString &tableName, QWidget *parent)
    : Card(Color::surface, Color::separator, parent),
      m_header(new Header(tableName))
{
    flushColumn(this)->addWidget(m_header);
    layout()->setContentsMargins(1, 1, 1, 1);
    connect(m_header, &QAbstractButton::toggled, this, &DriftCardView::setExpanded);
    connect(m_header->fix, &FixControl::clicked, this, &DriftCardView::fixRequested);
}

void DriftCardView::setState(State state)
{
    m_state = std::move(state);
    m_header->setState(m_state);
    if (m_details)
        m_details->setState(m_state);
}

void DriftCardView::setExpanded(bool isExpanded)
{
    if (!m_details) {
        m_details = new Details;
        m_details->setState(m_state);
        layout()->addWidget(m_details);
    }
    m_details->setVisible(isExpanded);
}

void DriftCardView::contextMenuEvent(QContextMenuEvent *event)
{
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    addCopyItem(*menu, "doc.on.doc", "Copy table name", m_header->tableName);
    addCopyItem(*menu, "doc.on.doc", m_state.command.isForCopying ? "Copy migration command" : "Copy fix command",
                m_state.command.text);
    menu->addSeparator();
    menu->addAction(m_header->isChecked() ? "Collapse" : "Expand", m_header, &QAbstractButton::toggle);
    menu->popup(event->globalPos());
}
