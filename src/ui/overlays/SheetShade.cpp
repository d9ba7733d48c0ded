#include "ui/overlays/SheetShade.h"

#include "ui/look/Look.h"
#include "ui/overlays/Sheet.h"

#include <QApplication>
#include <QPainter>

using namespace DesignTokens;

SheetShade::SheetShade(Sheet *sheet, QWidget *window)
    : QWidget(window),
      m_sheet(sheet),
      m_focusBehind(window->focusWidget())
{
    setAttribute(Qt::WA_NoMousePropagation);
    setGeometry(window->rect());
    window->installEventFilter(this);
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) { keepFocusInSheet(now); });
    show();
}

SheetShade::~SheetShade()
{
    qApp->disconnect(this);
    if (m_focusBehind && m_focusBehind->isVisible())
        m_focusBehind->setFocus();
}

bool SheetShade::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Resize) {
        setGeometry(window()->rect());
        m_sheet->fitToContent();
    } else if (event->type() == QEvent::Close && m_sheet->isAlert()) {
        m_sheet->reject(); // and with it goes this
    }
    return false;
}

void SheetShade::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.fillRect(rect(), QColor(0, 0, 0, DynamicColor::darkAppearance ? 120 : 64));
    Look::drawShadow(painter, m_sheet->geometry(), Metric::panelRadius);
}

void SheetShade::keepFocusInSheet(QWidget *focus)
{
    const QWidget *windowInUse = focus ? focus->window() : QApplication::activeWindow();
    if (windowInUse != window() || Sheet::topmostIn(window()) != m_sheet)
        return;
    // A sheet that opens over this one takes the keyboard before it is visible.
    if (window()->findChildren<SheetShade *>(Qt::FindDirectChildrenOnly).last() != this)
        return;
    if (focus == m_sheet || m_sheet->isAncestorOf(focus)) {
        m_focusInSheet = focus;
    } else if (!focus) {
        m_sheet->setFocus(); // its control was disabled, hidden or deleted
    } else {
        // What asks for the keyboard behind the sheet, like a new tab, gets it afterwards.
        if (focus != window())
            m_focusBehind = focus;
        const bool canReturn = m_focusInSheet && m_focusInSheet->isVisible() && m_focusInSheet->isEnabled();
        (canReturn ? m_focusInSheet.data() : m_sheet)->setFocus();
    }
}
