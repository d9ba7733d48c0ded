#include "terminal/emulator/TerminalKeys.h"

namespace {

QByteArray bytesWithoutAlt(const QKeyEvent &event)
{
    const int key = event.key();
    const bool hasControl = event.modifiers().testFlag(Qt::ControlModifier);
    switch (key) {
    case Qt::Key_Return:
    case Qt::Key_Enter: return "\r";
    case Qt::Key_Escape: return "\x1b";
    case Qt::Key_Backspace: return hasControl ? "\b" : "\x7f";
    case Qt::Key_Tab: return event.modifiers().testFlag(Qt::ShiftModifier) ? "\x1b[Z" : "\t";
    case Qt::Key_Backtab: return "\x1b[Z";
    }
    if (hasControl && (key == Qt::Key_Space || (key >= Qt::Key_At && key <= Qt::Key_Underscore)))
        return { 1, char(key & 0x1F) };
    if (hasControl && (key == Qt::Key_Slash || key == Qt::Key_Minus))
        return "\x1f";
    return event.text().toUtf8();
}

}

VTermKey specialKeyOf(const QKeyEvent &key)
{
    switch (key.key()) {
    case Qt::Key_Up: return VTERM_KEY_UP;
    case Qt::Key_Down: return VTERM_KEY_DOWN;
    case Qt::Key_Left: return VTERM_KEY_LEFT;
    case Qt::Key_Right: return VTERM_KEY_RIGHT;
    case Qt::Key_Insert: return VTERM_KEY_INS;
    case Qt::Key_Delete: return VTERM_KEY_DEL;
    case Qt::Key_Home: return VTERM_KEY_HOME;
    case Qt::Key_End: return VTERM_KEY_END;
    case Qt::Key_PageUp: return VTERM_KEY_PAGEUP;
    case Qt::Key_PageDown: return VTERM_KEY_PAGEDOWN;
    }
    const bool isFunctionKey = key.key() >= Qt::Key_F1 && key.key() <= Qt::Key_F12;
    return isFunctionKey ? VTermKey(VTERM_KEY_FUNCTION(key.key() - Qt::Key_F1 + 1)) : VTERM_KEY_NONE;
}

QByteArray bytesOf(const QKeyEvent &key)
{
    const QByteArray bytes = bytesWithoutAlt(key);
    return key.modifiers().testFlag(Qt::AltModifier) && !bytes.isEmpty() ? '\x1b' + bytes : bytes;
}

VTermModifier modifiersOf(Qt::KeyboardModifiers modifiers)
{
    return VTermModifier((modifiers & Qt::ShiftModifier ? VTERM_MOD_SHIFT : 0)
                         | (modifiers & Qt::AltModifier ? VTERM_MOD_ALT : 0)
                         | (modifiers & Qt::ControlModifier ? VTERM_MOD_CTRL : 0));
}
