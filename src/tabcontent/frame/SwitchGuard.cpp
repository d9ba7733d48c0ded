#include "tabcontent/frame/SwitchGuard.h"

#include "model/NotificationNames.h"
#include "platform/waiting/Cause.h"
#include "ui/Commands.h"
#include "ui/EventFilters.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/ToastManager.h"
#include "ui/overlays/KeyablePanel.h"
#include "ui/overlays/QuestionBar.h"
#include "ui/overlays/Sheet.h"

#include <QAbstractButton>
#include <QApplication>
#include <QKeyEvent>
#include <QWindow>

using namespace std::chrono_literals;

/// The palette and its like speak of the connection that is left, and go with it.
static bool isInPanel(const QWidget *view)
{
    while (view && !qobject_cast<const KeyablePanel *>(view))
        view = view->parentWidget();
    return view;
}

/// Nobody types there, and the next space would do something that nobody wants.
static bool isPressedBySpace(const QWidget *view)
{
    return qobject_cast<const QAbstractButton *>(view) || qobject_cast<const SegmentedPicker *>(view);
}

static constexpr auto explanation = "Click or press Escape to type here.";

SwitchGuard::SwitchGuard(QWidget *tabArea) : QWidget(tabArea), m_toasts(new ToastManager(tabArea))
{
    resize(0, 0);
    m_pause.setSingleShot(true);
    m_pause.setInterval(700ms);
    connect(&m_pause, &QTimer::timeout, this, [this] {
        if (hasFocus())
            emit acknowledged();
    });
    m_reaction.setSingleShot(true);
    m_reaction.setInterval(QuestionBar::reactionTime);
    connect(&m_reaction, &QTimer::timeout, this, [] { notifications().post(brindleAvailableCommandsChanged); });
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) {
        if (now != this && parentWidget()->isAncestorOf(now))
            end();
    });
    notifications().observe(brindleConnecting, this, [this](const ConnectingInfo &info) {
        m_isAskedFromOutside = info.origin == ConnectOrigin::outside;
    });
    addEventFilter(EventFilter::switchGuard, this);
}

SwitchGuard::~SwitchGuard() { qApp->disconnect(this); }

bool SwitchGuard::isAwaited() const { return !m_isAskedFromOutside && Cause::current().isLatest(); }

void SwitchGuard::begin(bool isFirst)
{
    m_reaction.start();
    setWindowTitle(isFirst ? "The connection is open now" : "Another connection is open now");
    setAccessibleName(windowTitle() + ". " + explanation);
    m_endsWithPause = !QApplication::activeWindow();
    const QWidget *holder = Sheet::focusBehindSheets(window());
    const bool isElsewhere = holder && holder != window() && holder->isVisible()
        && !parentWidget()->isAncestorOf(holder) && !isInPanel(holder) && !isPressedBySpace(holder);
    if (!isElsewhere || m_endsWithPause)
        Sheet::setFocusBehindSheets(this);
}

void SwitchGuard::end()
{
    m_pause.stop();
    if (!isActive())
        return;
    m_reaction.stop();
    notifications().post(brindleAvailableCommandsChanged);
}

bool SwitchGuard::event(QEvent *event)
{
    if (event->type() == QEvent::ShortcutOverride) // the window's commands rest too
        event->accept();
    return QWidget::event(event);
}

void SwitchGuard::focusInEvent(QFocusEvent *)
{
    if (m_endsWithPause)
        m_pause.start();
}

void SwitchGuard::keyPressEvent(QKeyEvent *event)
{
    const QKeySequence key(event->keyCombination());
    // Who opens the palette turns to something else, as with a click: what follows is typed there.
    for (const Command command : { Command::quit, Command::commandPalette }) {
        if (commandAction(command)->shortcuts().contains(key)) {
            dispatchCommand(command);
            return;
        }
    }
    if (event->key() == Qt::Key_Escape) {
        emit acknowledged();
    } else if (!event->text().isEmpty()) {
        if (!m_toasts->isShowing())
            m_toasts->show(windowTitle(), explanation, ToastStyle::info);
        if (m_endsWithPause)
            m_pause.start();
    }
}

bool SwitchGuard::eventFilter(QObject *receiver, QEvent *event)
{
    const bool isClick = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
    return isClick && isActive() && receiver == window()->windowHandle(); // which gets it before its controls do
}
