#include "inspectors/InspectorPopover.h"

void InspectorPopover::close()
{
    if (m_popover)
        m_popover->close();
}

Popover *InspectorPopover::present(QWidget *content, QWidget *view, const QRect &place)
{
    close();
    m_popover = new Popover(content, Popover::Kind::Arrow, view);
    m_popover->setAttribute(Qt::WA_DeleteOnClose);
    // Else a size grip would leave the resizing to the window manager, which does not handle popups.
    m_popover->setWindowFlag(Qt::X11BypassWindowManagerHint);
    m_popover->showAt(view, place);
    content->setFocus();
    return m_popover;
}
