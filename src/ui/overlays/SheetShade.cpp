/*
 * Dims a window behind a sheet and watches the application's focus, sending the keyboard back into
 * the sheet whenever it strays within that window. Each open sheet has its own shade among the
 * window's direct children, and only the topmost one acts. The free functions search these
 * children to find the upper sheet, or to read and change who gets the keyboard after the sheets
 * have gone.
 */
#include "ui/overlays/SheetShade.h"

#include "ui/look/Look.h"

#include <QApplication>
#include <QPainter>

using namespace DesignTokens;

// Qt keeps child widgets in stacking order, so the last one is on top.
static QList<SheetShade *> shadesIn(const QWidget *window)
{
    return window->findChildren<SheetShade *>(Qt::FindDirectChildrenOnly);
}

SheetShade::SheetShade(QWidget *sheet, QWidget *window)
    : QWidget(window),
      m_sheet(sheet),
      m_focusBehind(window->focusWidget())
{
    setAttribute(Qt::WA_NoMousePropagation);
    setGeometry(window->rect());
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) { keepFocusInSheet(now); });
    show();
}

SheetShade::~SheetShade()
{
    // setFocus() below emits focusChanged, which must not reach an object that is being destroyed.
    qApp->disconnect(this);
    if (m_focusBehind && m_focusBehind->isVisible())
        m_focusBehind->setFocus();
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
    // A sheet that opens over this one takes the keyboard before it is visible.
    if (windowInUse != window() || !m_sheet->isVisible() || shadesIn(window()).last() != this)
        return;
    if (focus == m_sheet || m_sheet->isAncestorOf(focus))
        return;
    if (!focus) {
        m_sheet->setFocus(); // its control was disabled, hidden or deleted
    } else {
        // What asks for the keyboard behind the sheet, like a new tab, gets it afterwards.
        if (focus != window())
            m_focusBehind = focus;
        QWidget *before = m_sheet->focusWidget();
        (before && before->isVisible() && before->isEnabled() ? before : m_sheet)->setFocus();
    }
}

QWidget *topmostSheetIn(const QWidget *window)
{
    QList<SheetShade *> shades = shadesIn(window);
    // A shade exists shortly before its sheet is shown, and such a sheet does not count yet.
    shades.removeIf([](const SheetShade *shade) { return !shade->sheet()->isVisible(); });
    return shades.isEmpty() ? nullptr : shades.last()->sheet();
}

/// The lowest that lies over the view, which may itself be in a sheet.
static SheetShade *shadeOver(const QWidget *view)
{
    const QWidget *window = view->window();
    // Climbs to the window's direct child that holds the view, because only siblings can be
    // compared by their place. For the window itself the index is -1, so every shade lies over it.
    while (view != window && view->parentWidget() != window)
        view = view->parentWidget();
    const QList<SheetShade *> shades = shadesIn(window);
    const auto isOver
        = [&](SheetShade *shade) { return window->children().indexOf(shade) > window->children().indexOf(view); };
    const auto lowest = std::ranges::find_if(shades, isOver);
    return lowest == shades.end() ? nullptr : *lowest;
}

QWidget *focusBehindSheets(const QWidget *view)
{
    const SheetShade *shade = shadeOver(view);
    return shade ? shade->focusBehind() : view->window()->focusWidget();
}

void setFocusBehindSheets(QWidget *view)
{
    if (SheetShade *shade = shadeOver(view))
        shade->setFocusBehind(view);
    else
        view->setFocus();
}
