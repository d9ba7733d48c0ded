#include "ui/UserInput.h"

#include "platform/waiting/Cause.h"
#include "ui/EventFilters.h"

#include <QApplication>
#include <QKeyEvent>

namespace {

/// Pressed on the way to another window too, and types nothing.
bool isModifierAlone(const QKeyEvent &event)
{
    constexpr std::array modifiers { Qt::Key_Shift, Qt::Key_Control, Qt::Key_Alt,     Qt::Key_AltGr,
                                     Qt::Key_Meta,  Qt::Key_Super_L, Qt::Key_Super_R, Qt::Key_CapsLock };
    return std::ranges::count(modifiers, event.key());
}

bool isInput(const QEvent &event)
{
    switch (event.type()) {
    case QEvent::MouseButtonPress: // the second of a double click begins nothing new
        return !static_cast<const QMouseEvent &>(event).flags().testFlag(Qt::MouseEventCreatedDoubleClick);
    case QEvent::ShortcutOverride: { // comes before each key, also before one that is a shortcut
        const auto &key = static_cast<const QKeyEvent &>(event);
        return !key.isAutoRepeat() && !isModifierAlone(key);
    }
    case QEvent::InputMethod: return !static_cast<const QInputMethodEvent &>(event).commitString().isEmpty();
    default: return false;
    }
}

class InputFilter final : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *, QEvent *event) override
    {
        if (isInput(*event))
            Cause::noteInput();
        return false;
    }
};

}

void noteUserInput() { addEventFilter(EventFilter::cause, new InputFilter(qApp)); }
