#include "terminal/view/RestartableTerminalView.h"

#include "terminal/emulator/TerminalEmulator.h"
#include "ui/Commands.h"
#include "ui/DigitKeys.h"
#include "ui/look/Symbols.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QScrollBar>

using Unit = TerminalSelection::Unit;
using MouseButton = TerminalEmulator::MouseButton;

namespace {

constexpr QKeyCombination copyKey(Qt::ControlModifier | Qt::ShiftModifier, Qt::Key_C);
constexpr QKeyCombination pasteKey(Qt::ControlModifier | Qt::ShiftModifier, Qt::Key_V);

}

RestartableTerminalView::RestartableTerminalView(TerminalEmulator &emulator) : TerminalDisplay(emulator)
{
    setAccessibleName("Terminal");
    setFocusPolicy(Qt::StrongFocus);
    setAttribute(Qt::WA_InputMethodEnabled);
    setInputMethodHints(Qt::ImhNoAutoUppercase | Qt::ImhNoPredictiveText);
    viewport()->setCursor(Qt::IBeamCursor);
    viewport()->setMouseTracking(true);

    m_dragScrollTimer.setInterval(40);
    connect(&m_dragScrollTimer, &QTimer::timeout, this, &RestartableTerminalView::scrollWithDrag);
    connect(&emulator, &TerminalEmulator::typed, this, [this] { m_isInLostLine = true; });
    handleCommand(this, Command::copy, [this] { copy(QClipboard::Clipboard); });
    handleCommand(this, Command::paste, [this] { paste(QClipboard::Clipboard); });
    handleCommand(this, Command::selectAll, [this] { selectAll(); });
}

void RestartableTerminalView::setEnterTriggersRestart(bool triggersRestart)
{
    m_enterTriggersRestart = triggersRestart;
    m_isInLostLine = false;
}

bool RestartableTerminalView::event(QEvent *event)
{
    if (event->type() != QEvent::ShortcutOverride)
        return TerminalDisplay::event(event);
    event->setAccepted(claimsKey(*static_cast<QKeyEvent *>(event)));
    return true;
}

/// The window keeps Ctrl with Shift, with digits and with the page keys.
bool RestartableTerminalView::claimsKey(const QKeyEvent &key) const
{
    if (!key.modifiers().testFlag(Qt::ControlModifier) || key.keyCombination() == copyKey
        || key.keyCombination() == pasteKey)
        return true;
    if (key.key() == Qt::Key_Return)
        return m_enterTriggersRestart;
    return QChar::isLetter(key.key()) && !digitOf(key) && !key.modifiers().testFlag(Qt::ShiftModifier);
}

bool RestartableTerminalView::runOwnKey(QKeyCombination key)
{
    const bool canScroll = !emulator().showsAlternateScreen();
    if (key.key() == Qt::Key_Return && m_enterTriggersRestart) {
        scrollToEnd();
        if (!std::exchange(m_isInLostLine, false))
            emit restartRequested();
    } else if (key == copyKey) {
        copy(QClipboard::Clipboard);
    } else if (key == pasteKey || key == (Qt::ShiftModifier | Qt::Key_Insert)) {
        paste(QClipboard::Clipboard);
    } else if (key == (Qt::ShiftModifier | Qt::Key_PageUp) && canScroll) {
        verticalScrollBar()->triggerAction(QScrollBar::SliderPageStepSub);
    } else if (key == (Qt::ShiftModifier | Qt::Key_PageDown) && canScroll) {
        verticalScrollBar()->triggerAction(QScrollBar::SliderPageStepAdd);
    } else {
        return false;
    }
    return true;
}

void RestartableTerminalView::keyPressEvent(QKeyEvent *event)
{
    if (!runOwnKey(event->keyCombination()) && emulator().pressKey(*event))
        scrollToEnd();
}

void RestartableTerminalView::inputMethodEvent(QInputMethodEvent *event)
{
    emulator().type(event->commitString());
    showComposition(event->preeditString());
    if (!event->commitString().isEmpty() || !event->preeditString().isEmpty())
        scrollToEnd();
}

QVariant RestartableTerminalView::inputMethodQuery(Qt::InputMethodQuery query) const
{
    return query == Qt::ImCursorRectangle ? cursorArea() : TerminalDisplay::inputMethodQuery(query);
}

void RestartableTerminalView::focusInEvent(QFocusEvent *)
{
    emulator().reportFocus(true);
    viewport()->update();
}

void RestartableTerminalView::focusOutEvent(QFocusEvent *)
{
    emulator().reportFocus(false);
    viewport()->update();
}

void RestartableTerminalView::copy(QClipboard::Mode mode)
{
    if (const QString text = selection().text(emulator().screen()); !text.isEmpty())
        QApplication::clipboard()->setText(text, mode);
}

void RestartableTerminalView::paste(QClipboard::Mode mode)
{
    emulator().paste(QApplication::clipboard()->text(mode));
    scrollToEnd();
}

void RestartableTerminalView::selectAll() { select(TerminalSelection::all(emulator().screen())); }

bool RestartableTerminalView::isForProgram(const QInputEvent &event) const
{
    return emulator().wantsMouse() && !event.modifiers().testFlag(Qt::ShiftModifier) && !m_drag;
}

void RestartableTerminalView::reportButton(const QMouseEvent &event, bool isPressed)
{
    static const QHash<Qt::MouseButton, MouseButton> buttons { { Qt::LeftButton, MouseButton::left },
                                                               { Qt::MiddleButton, MouseButton::middle },
                                                               { Qt::RightButton, MouseButton::right } };
    if (!buttons.contains(event.button()))
        return;
    if (isForProgram(event))
        emulator().moveMouse(cellAt(event.pos()), event.modifiers());
    emulator().setMouseButton(buttons[event.button()], isPressed, event.modifiers());
}

void RestartableTerminalView::mousePressEvent(QMouseEvent *event)
{
    if (isForProgram(*event)) {
        select({});
        reportButton(*event, true);
    } else if (event->button() == Qt::MiddleButton) {
        paste(QClipboard::Selection);
    } else if (event->button() != Qt::LeftButton) {
        return;
    } else if (!m_tripleClickDeadline.hasExpired() && positionAt(event->pos()) >= selection().start
               && positionAt(event->pos()) < selection().end) {
        beginDrag(event->pos(), Unit::line);
    } else if (event->modifiers().testFlag(Qt::ShiftModifier) && !selection().isEmpty() && !emulator().wantsMouse()) {
        const bool isBefore = positionAt(event->pos()) < selection().start;
        m_drag = { Unit::character, isBefore ? selection().end : selection().start, event->pos() };
        followDrag();
    } else {
        beginDrag(event->pos(), Unit::character);
    }
}

void RestartableTerminalView::mouseDoubleClickEvent(QMouseEvent *event)
{
    if (isForProgram(*event) || event->button() != Qt::LeftButton)
        return mousePressEvent(event);
    beginDrag(event->pos(), Unit::word);
    m_tripleClickDeadline.setRemainingTime(QApplication::doubleClickInterval());
}

void RestartableTerminalView::mouseMoveEvent(QMouseEvent *event)
{
    if (!event->buttons().testFlag(Qt::LeftButton))
        m_drag.reset(); // a menu has taken the release
    if (isForProgram(*event)) {
        emulator().moveMouse(cellAt(event->pos()), event->modifiers());
    } else if (m_drag) {
        m_drag->point = event->pos();
        followDrag();
    }
}

void RestartableTerminalView::mouseReleaseEvent(QMouseEvent *event)
{
    reportButton(*event, false); // sends nothing unless the program was told of the press
    if (!m_drag || event->button() != Qt::LeftButton)
        return;
    m_drag.reset();
    if (QApplication::clipboard()->supportsSelection())
        copy(QClipboard::Selection);
}

TerminalPosition RestartableTerminalView::selectionEdgeAt(QPoint point, Unit unit) const
{
    return positionAt(unit == Unit::character ? point + QPoint(cellSize().width() / 2, 0) : point);
}

void RestartableTerminalView::beginDrag(QPoint point, Unit unit)
{
    m_tripleClickDeadline = {};
    m_drag = { unit, selectionEdgeAt(point, unit), point };
    followDrag();
}

void RestartableTerminalView::followDrag()
{
    select(TerminalSelection::between(emulator().screen(), m_drag->anchor, selectionEdgeAt(m_drag->point, m_drag->unit),
                                      m_drag->unit));
    if (!m_dragScrollTimer.isActive())
        m_dragScrollTimer.start();
}

/// The farther the pointer is above or below the view, the faster.
void RestartableTerminalView::scrollWithDrag()
{
    const int y = m_drag ? m_drag->point.y() : 0;
    const int beyond = y - std::clamp(y, 0, viewport()->height());
    if (beyond == 0)
        return m_dragScrollTimer.stop();
    verticalScrollBar()->setValue(verticalScrollBar()->value() + beyond / cellSize().height() + (beyond > 0 ? 1 : -1));
    followDrag();
}

void RestartableTerminalView::wheelEvent(QWheelEvent *event)
{
    const bool isReported = isForProgram(*event);
    if (!isReported && !emulator().showsAlternateScreen())
        return TerminalDisplay::wheelEvent(event);

    // Pagers have no scroll-back and take no mouse, but follow the arrow keys.
    const int step = QWheelEvent::DefaultDeltasPerStep / (isReported ? 1 : 3);
    m_wheelRest += event->angleDelta().y();
    const bool isUp = m_wheelRest > 0;
    for (; std::abs(m_wheelRest) >= step; m_wheelRest -= isUp ? step : -step) {
        if (isReported) {
            emulator().moveMouse(cellAt(event->position().toPoint()), event->modifiers());
            emulator().setMouseButton(isUp ? MouseButton::wheelUp : MouseButton::wheelDown, true, event->modifiers());
        } else {
            emulator().pressKey(QKeyEvent(QEvent::KeyPress, isUp ? Qt::Key_Up : Qt::Key_Down, Qt::NoModifier));
        }
    }
}

void RestartableTerminalView::contextMenuEvent(QContextMenuEvent *event)
{
    if (event->reason() == QContextMenuEvent::Mouse && isForProgram(*event))
        return;
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(symbol("doc.on.doc"), "Copy", copyKey, this, [this] { copy(QClipboard::Clipboard); })
        ->setEnabled(!selection().isEmpty());
    menu->addAction(symbol("doc.on.clipboard"), "Paste", pasteKey, this, [this] { paste(QClipboard::Clipboard); });
    menu->addSeparator();
    menu->addAction("Select All", this, [this] { selectAll(); });
    for (QAction *action : menu->actions())
        action->setShortcutVisibleInContextMenu(true);
    menu->popup(event->globalPos());
}
