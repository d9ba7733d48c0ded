#include "ui/DigitKeys.h"

#include "ui/Commands.h"
#include "ui/EventFilters.h"

#include <QApplication>
#include <QKeyEvent>

namespace {

/// Qt looks a shortcut up by what the key gives, right after the event that is seen here.
class DigitKeyFilter final : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *receiver, QEvent *event) override
    {
        if (event->type() != QEvent::ShortcutOverride || !receiver->isWindowType())
            return false;
        if (m_extended) // by another key, and perhaps another layout
            m_extended->setShortcuts({ m_extended->shortcut() });
        m_extended = nullptr;
        const auto &key = *static_cast<QKeyEvent *>(event);
        const std::optional<int> digit = key.modifiers() == Qt::ControlModifier ? digitOf(key) : std::nullopt;
        if (digit && key.key() != Qt::Key_0 + *digit) {
            m_extended = commandAction(Command(int(Command::tab1) + *digit - 1));
            m_extended->setShortcuts({ m_extended->shortcut(), key.keyCombination() });
        }
        return false;
    }

private:
    QAction *m_extended = nullptr;
};

}

std::optional<int> digitOf(const QKeyEvent &key)
{
    if (key.key() >= Qt::Key_1 && key.key() <= Qt::Key_9)
        return key.key() - Qt::Key_0;
    constexpr quint32 firstScanCode = 10; // under X11 and Wayland
    const quint32 place = key.nativeScanCode() - firstScanCode;
    return place < 9 ? std::optional(int(place) + 1) : std::nullopt;
}

void letDigitKeysRunCommands() { addEventFilter(EventFilter::digitKey, new DigitKeyFilter(qApp)); }
