#include "ui/FocusOrder.h"

#include "ui/overlays/SheetShade.h"

#include <QAbstractButton>
#include <QKeyEvent>
#include <QLayout>
#include <QSplitter>

namespace {

void appendWidgetsOf(const QLayout *layout, QWidgetList &widgets)
{
    for (int index = 0; layout && index < layout->count(); ++index) {
        if (QLayoutItem *item = layout->itemAt(index); item->widget())
            widgets << item->widget();
        else
            appendWidgetsOf(item->layout(), widgets);
    }
}

/// Those that are placed by hand, like a banner, come last, from the top to the bottom.
QWidgetList childrenInOrder(const QWidget *parent)
{
    QWidgetList children;
    appendWidgetsOf(parent->layout(), children);
    if (const auto *splitter = qobject_cast<const QSplitter *>(parent)) {
        for (int index = 0; index < splitter->count(); ++index)
            children << splitter->widget(index);
    }
    QWidgetList placedByHand;
    for (QWidget *child : parent->findChildren<QWidget *>(Qt::FindDirectChildrenOnly)) {
        if (!child->isWindow() && !children.contains(child))
            placedByHand << child;
    }
    std::ranges::stable_sort(placedByHand, {}, &QWidget::y);
    return children + placedByHand;
}

/// The current one is among them even when it has just been hidden or disabled, so that the way goes on from there.
void appendStops(const QWidget *parent, const QWidget *current, bool isInReach, QWidgetList &stops)
{
    for (QWidget *child : childrenInOrder(parent)) {
        // A collapsed pane lies outside its splitter, and still counts as visible.
        const bool isUsable
            = isInReach && child->isVisible() && child->isEnabled() && parent->rect().intersects(child->geometry());
        if (child == current || (isUsable && child->focusPolicy() & Qt::TabFocus && !child->focusProxy()))
            stops << child;
        if (isUsable || child->isAncestorOf(current))
            appendStops(child, current, isUsable, stops);
    }
}

}

bool moveFocusInLayoutOrder(QWidget *window, bool forwards)
{
    const QWidget *current = window->focusWidget();
    QWidgetList stops;
    appendStops(window, current, true, stops);
    if (!forwards)
        std::ranges::reverse(stops);
    QWidget *next = stops.value(stops.indexOf(current) + 1, stops.value(0));
    if (!next || next == current)
        return false;
    next->setFocus(forwards ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}

bool pressFocusedButton(const QWidget *window, const QKeyEvent &event)
{
    const bool isReturn = (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter)
        && !(event.modifiers() & ~Qt::KeypadModifier) && !event.isAutoRepeat();
    auto *button = isReturn ? qobject_cast<QAbstractButton *>(window->focusWidget()) : nullptr;
    if (!button || button->isCheckable())
        return false;
    button->click();
    return true;
}

void handOverKeyboard(const QWidget *view, const std::function<QWidget *()> &change)
{
    const bool hadKeyboard = view && view->isAncestorOf(focusBehindSheets(view));
    QWidget *successor = change();
    if (hadKeyboard && successor)
        setFocusBehindSheets(successor);
}

void setEnabledKeepingFocus(QWidget *button, bool isEnabled)
{
    const QWidget *focus = button->window()->focusWidget();
    if (!isEnabled && focus == button)
        button->parentWidget()->setFocus();
    button->setEnabled(isEnabled);
    if (isEnabled && focus && focus == button->parentWidget())
        button->setFocus();
}
