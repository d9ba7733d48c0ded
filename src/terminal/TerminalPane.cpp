#include "terminal/TerminalPane.h"

#include "platform/Log.h"
#include "platform/UUID.h"
#include "terminal/TerminalCoordinator.h"
#include "terminal/TerminalToolbarView.h"
#include "ui/Commands.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"

#include <QAction>
#include <QKeyEvent>

using namespace DesignTokens;

TerminalPane::TerminalPane(const TerminalCoordinator &coordinator, Place place)
    : m_coordinator(coordinator),
      m_place(place)
{
    setObjectName(place == Place::drawer ? "bn.terminal.drawer" : "bn.terminal.tab");
    flushColumn(this);
    showEmptyState();
}

bool TerminalPane::attach(const QUuid &sessionID)
{
    TerminalSession *session = m_coordinator.session(sessionID);
    if (!session) {
        logError("TerminalPane", "attach: no session for id " + uuidText(sessionID));
        return false;
    }
    clear();
    m_attachedSessionID = sessionID;
    m_ownView = new TerminalToolbarView(sessionID, m_coordinator.connection(sessionID) ? session->label() : QString(),
                                        m_place == Place::drawer);
    m_terminal = session->view();
    layout()->addWidget(m_ownView);
    layout()->addWidget(m_terminal);
    m_ownView->show();
    m_terminal->show();
    setFocusProxy(m_terminal);
    m_terminal->installEventFilter(this);
    return true;
}

std::optional<QUuid> TerminalPane::detachCurrent()
{
    clear();
    showEmptyState();
    return std::exchange(m_attachedSessionID, std::nullopt);
}

/// The terminal claims the keys of its program, but the one that has opened the drawer also closes it.
bool TerminalPane::eventFilter(QObject *, QEvent *event)
{
    if (m_place != Place::drawer || event->type() != QEvent::ShortcutOverride)
        return false;
    const QKeySequence key(static_cast<QKeyEvent *>(event)->keyCombination());
    return commandAction(Command::toggleTerminalDrawer)->shortcuts().contains(key);
}

void TerminalPane::clear()
{
    setFocusProxy(nullptr);
    if (m_terminal)
        m_terminal->removeEventFilter(this);
    if (m_terminal && m_terminal->parent() == this)
        m_terminal->setParent(nullptr);
    m_terminal = nullptr;
    if (QWidget *view = std::exchange(m_ownView, nullptr)) {
        view->hide();
        view->deleteLater(); // the choice that has led here may be one of its menu's
    }
}

void TerminalPane::showEmptyState()
{
    auto *note = m_place == Place::drawer
        ? new Label("Drawer empty — Detach a terminal tab here.", Font::small(), Color::secondaryLabel)
        : new Label("Terminal session no longer available.");
    note->setAlignment(Qt::AlignCenter);
    layout()->addWidget(m_ownView = note);
}
