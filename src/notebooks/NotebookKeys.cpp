#include "notebooks/NotebookKeys.h"

#include <QKeyEvent>

static constexpr Qt::KeyboardModifiers controlShift = Qt::ControlModifier | Qt::ShiftModifier;

/// In the order of NotebookKey.
static constexpr std::array combinations {
    QKeyCombination(Qt::ControlModifier, Qt::Key_Return),
    QKeyCombination(Qt::ShiftModifier, Qt::Key_Return),
    QKeyCombination(controlShift, Qt::Key_N),
    QKeyCombination(controlShift, Qt::Key_M),
    QKeyCombination(controlShift, Qt::Key_Up),
    QKeyCombination(controlShift, Qt::Key_Down),
    QKeyCombination(controlShift, Qt::Key_Backspace),
};

std::optional<NotebookKey> notebookKeyOf(const QKeyEvent &event)
{
    const QKeyCombination pressed(event.modifiers() & ~Qt::KeypadModifier,
                                  event.key() == Qt::Key_Enter ? Qt::Key_Return : Qt::Key(event.key()));
    const auto found = std::ranges::find(combinations, pressed);
    return found == combinations.end() ? std::nullopt : std::optional(NotebookKey(found - combinations.begin()));
}

QString shortcutText(NotebookKey key)
{
    return QKeySequence(combinations.at(size_t(key))).toString(QKeySequence::NativeText);
}
