#include "ui/overlays/StrayKeys.h"

#include "ui/Commands.h"
#include "ui/EventFilters.h"
#include "ui/controls/SecondClick.h"
#include "ui/overlays/SheetShade.h"

#include <QAccessible>
#include <QApplication>
#include <QDialog>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QLineEdit>
#include <QShortcut>
#include <QTimer>
#include <QWindow>

namespace {

bool isModifier(int key)
{
    return (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock) || key == Qt::Key_AltGr || key == Qt::Key_Super_L
        || key == Qt::Key_Super_R;
}

/// Whether it is that of a command with which no text field would do anything.
bool isWindowKey(const QKeySequence &key)
{
    return std::ranges::any_of(allCommands(), [&key](Command command) {
        const bool isForText = command >= Command::undo && command <= Command::selectAll;
        return !isForText && commandAction(command)->shortcuts().contains(key);
    });
}

/// Those that answer a message, move in it or copy from it.
bool isForMessage(const QKeyEvent &key)
{
    if (key.matches(QKeySequence::Copy))
        return true;
    if (key.modifiers() & ~(Qt::ShiftModifier | Qt::KeypadModifier))
        return false;
    switch (key.key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter: return !(key.modifiers() & Qt::ShiftModifier); // which runs a notebook's cell and goes on
    case Qt::Key_Escape:
    case Qt::Key_Space:
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
    case Qt::Key_Left:
    case Qt::Key_Right:
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
    case Qt::Key_Home:
    case Qt::Key_End: return true;
    default: return false;
    }
}

/// There a key does at once what nothing takes back, and the window's own ones are the shell's.
bool isTerminal(QWidget *view)
{
    const QAccessibleInterface *reading = view ? QAccessible::queryAccessibleInterface(view) : nullptr;
    return reading && reading->role() == QAccessible::Terminal;
}

/// In the settings, say, whose window gives way to the question that quitting asks. The keyboard follows only later.
bool isTypingElsewhere(const QWidget *window)
{
    const QWidget *active = QApplication::activeWindow();
    return active && active != window;
}

/// The caret stays, and what is typed there replaces nothing.
void unmark(QWidget *field)
{
    const int caret = field->inputMethodQuery(Qt::ImCursorPosition).toInt();
    QInputMethodEvent event({}, { { QInputMethodEvent::Selection, caret, 0, {} } });
    QCoreApplication::sendEvent(field, &event);
}

class StrayKeyFilter final : public QObject {
public:
    StrayKeyFilter(QDialog *sheet, bool isMessage, std::chrono::milliseconds reactionTime,
                   std::function<void()> putAside)
        : QObject(sheet),
          m_sheet(sheet),
          m_putAside(std::move(putAside)),
          m_reactionTime(reactionTime),
          m_isMessage(isMessage),
          m_isForOtherWindow(isTypingElsewhere(sheet->window()))
    {
        addEventFilter(EventFilter::lateSheet, this);
        m_sinceOpened.start();
    }

    bool eventFilter(QObject *receiver, QEvent *event) override
    {
        const bool isKey = event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress;
        if (!isKey || !receiver->isWindowType() || topmostSheetIn(m_window) != m_sheet
            || !isStray(*static_cast<const QKeyEvent *>(event)))
            return false;
        if (m_isForOtherWindow)
            return event->type() == QEvent::KeyPress; // so it does nothing
        const bool isForWindow = isWindowKey(keyOf(*static_cast<const QKeyEvent *>(event)));
        const bool isOverTerminal = isTerminal(focusBehindSheets(m_window));
        if (isOverTerminal && !isForWindow)
            return event->type() == QEvent::KeyPress;
        deleteLater();
        m_putAside();
        QWidget *field = m_window->focusWidget();
        if (field && !isForWindow && m_reactionTime.count() == 0)
            unmark(field);     // the question may be about the very text
        return isOverTerminal; // which would claim it from the window
    }

private:
    static QKeySequence keyOf(const QKeyEvent &event)
    {
        return QKeyCombination(event.modifiers() & ~Qt::KeypadModifier, Qt::Key(event.key()));
    }

    bool isStray(const QKeyEvent &event) const
    {
        if (isModifier(event.key()) || isHeldReturn(event))
            return false; // the next key decides
        const QKeySequence key = keyOf(event);
        if (commandAction(Command::quit)->shortcuts().contains(key))
            return false; // the sheet knows it
        const bool isSheetsOwn
            = std::ranges::any_of(m_sheet->findChildren<QShortcut *>(),
                                  [&key](const QShortcut *shortcut) { return shortcut->keys().contains(key); });
        if (m_isMessage)
            return m_sinceOpened.elapsed() < m_reactionTime.count() || !(isSheetsOwn || isForMessage(event));
        // Nobody sees that what follows the command becomes a password.
        const auto *field = qobject_cast<const QLineEdit *>(m_sheet->focusWidget());
        return field && field->echoMode() == QLineEdit::Password && !isSheetsOwn && isWindowKey(key);
    }

    QDialog *m_sheet;
    const QWidget *m_window = m_sheet->window();
    const std::function<void()> m_putAside;
    const std::chrono::milliseconds m_reactionTime;
    const bool m_isMessage;
    const bool m_isForOtherWindow;
    QElapsedTimer m_sinceOpened;
};

class LateAnswerFilter final : public QObject {
public:
    LateAnswerFilter(const QWidget *message, std::chrono::milliseconds reactionTime)
        : QObject(message->window()),
          m_window(message->window()->windowHandle()),
          m_place(message->mapTo(message->window(), QPoint()), message->size())
    {
        addEventFilter(EventFilter::lateAnswer, this);
        QTimer::singleShot(reactionTime, this, &QObject::deleteLater);
    }

    bool eventFilter(QObject *receiver, QEvent *event) override
    {
        if (receiver != m_window)
            return false;
        if (event->type() == QEvent::MouseButtonPress)
            return m_place.contains(static_cast<const QMouseEvent *>(event)->position().toPoint());
        if (event->type() != QEvent::ShortcutOverride && event->type() != QEvent::KeyPress)
            return false;
        const auto &key = static_cast<const QKeyEvent &>(*event);
        if (isForMessage(key)) {
            event->accept(); // else it might be a shortcut
            return true;
        }
        if (!isModifier(key.key()))
            deleteLater(); // the user has turned to what lies below
        return false;
    }

private:
    const QWindow *m_window;
    const QRect m_place;
};

}

void ignoreLateAnswer(const QWidget *message, std::chrono::milliseconds reactionTime)
{
    new LateAnswerFilter(message, reactionTime);
}

void handOnStrayKeys(QDialog *sheet, bool isMessage, std::chrono::milliseconds reactionTime,
                     std::function<void()> putAside)
{
    new StrayKeyFilter(sheet, isMessage, reactionTime, std::move(putAside));
}
