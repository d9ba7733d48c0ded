#include "tabcontent/frame/TabCellView.h"

#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QMouseEvent>
#include <QPainter>
#include <QToolButton>

using namespace DesignTokens;

static constexpr int iconLeft = 10;
static constexpr int titleLeft = iconLeft + Metric::icon + 6;
static constexpr int closeButtonSize = 20;
static constexpr int closeButtonMargin = 5;

QString tabSymbolName(const TabKind &kind)
{
    switch (kind.type()) {
    case TabKind::Type::sql: return "doc.text";
    case TabKind::Type::table: return "tablecells";
    case TabKind::Type::collection: return "tray.full";
    case TabKind::Type::mongoQuery:
    case TabKind::Type::terminal: return "terminal";
    case TabKind::Type::notebook: return "book";
    case TabKind::Type::erd: return "point.3.connected.trianglepath.dotted";
    case TabKind::Type::schemaMap: return "point.3.filled.connected.trianglepath.dotted";
    case TabKind::Type::drift: return "arrow.triangle.2.circlepath";
    case TabKind::Type::queryPlan: return "chart.bar.doc.horizontal";
    case TabKind::Type::ormExport: return "wand.and.stars";
    }
    Q_UNREACHABLE();
}

TabCellView::TabCellView(QWidget *parent)
    : QWidget(parent),
      m_closeButton(makeSymbolButton("xmark", "Close", closeButtonSize, 12))
{
    describeForReaders(this,
                       { .role = QAccessible::PageTab,
                         .isSelected = [this] { return m_state.isActive; },
                         .press = [this] { emit selected(); } });
    m_closeButton->setParent(this);
    m_closeButton->setFocusPolicy(Qt::NoFocus);
    connect(m_closeButton, &QToolButton::clicked, this, &TabCellView::closeRequested);
    refresh();
}

void TabCellView::setState(const State &state)
{
    if (state == m_state)
        return;
    const bool isActivated = state.isActive != m_state.isActive;
    m_state = state;
    setAccessibleName(state.title);
    if (isActivated)
        readSelection(this);
    refresh();
}

void TabCellView::refresh()
{
    m_closeButton->setVisible(m_state.isActive || underMouse());
    update();
}

bool TabCellView::event(QEvent *event)
{
    if (event->type() == QEvent::ToolTip)
        emit toolTipWanted();
    return QWidget::event(event);
}

void TabCellView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const bool isActive = m_state.isActive;
    if (isActive)
        painter.fillRect(rect(), Color::controlBackground); // also over the bar's hairline
    else if (underMouse())
        painter.fillRect(rect().adjusted(0, 0, 0, -1), Color::controlBackground.withAlpha(0.5));
    const int dividerInset = isActive || m_state.precedesActive ? 0 : Metric::gap;
    painter.fillRect(QRect(width() - 1, dividerInset, 1, height() - 2 * dividerInset), Color::separator);

    drawSymbol(painter, QRect(iconLeft, 0, Metric::icon, height()), tabSymbolName(m_state.kind),
               isActive ? Color::accent : Color::secondaryLabel);

    QFont font = isActive ? Font::bodyMedium() : Font::body();
    font.setItalic(m_state.isPreview);
    painter.setFont(font);
    painter.setPen(isActive ? Color::label : Color::secondaryLabel);
    const int titleRight = m_closeButton->isHidden() ? width() - Metric::gap : m_closeButton->x();
    const QRect titleRect(titleLeft, 0, titleRight - titleLeft, height());
    painter.drawText(titleRect, Qt::AlignVCenter | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(m_state.title, Qt::ElideRight, titleRect.width()));
}

void TabCellView::resizeEvent(QResizeEvent *)
{
    m_closeButton->move(width() - closeButtonMargin - closeButtonSize, (height() - closeButtonSize) / 2);
}

void TabCellView::mousePressEvent(QMouseEvent *event)
{
    if (event->button() == Qt::LeftButton)
        emit selected();
    else if (event->button() == Qt::MiddleButton)
        emit closeRequested();
}

void TabCellView::enterEvent(QEnterEvent *) { refresh(); }

void TabCellView::leaveEvent(QEvent *) { refresh(); }
