#include "app/terminal/TerminalTabViewController.h"

#include "platform/waiting/Await.h"
#include "terminal/TerminalCoordinator.h"
#include "terminal/TerminalPane.h"
#include "ui/Layouts.h"

using namespace std::chrono_literals;

TerminalTabViewController::TerminalTabViewController(const TabModel &tab, TabsCoordinator &tabs,
                                                     TerminalCoordinator &coordinator)
    : TabViewController(tab, tabs),
      m_coordinator(coordinator),
      m_pane(new TerminalPane(coordinator, TerminalPane::Place::tab))
{
    m_pane->attach(kind().sessionID());
    stackFlush(this, { m_pane });
    setFocusProxy(m_pane);
}

void TerminalTabViewController::didClose()
{
    m_pane->detachCurrent(); // else, when it is deleted, it takes the keyboard from a terminal that has moved on
    // On a busy machine a shell takes a while to write its history.
    launch(m_coordinator.closeSession(kind().sessionID(), 1500ms));
}
