#pragma once

#include <QKeyEvent>
#include <vterm_keycodes.h>

/// The keys whose bytes depend on the terminal's modes, which libvterm knows. VTERM_KEY_NONE for all others.
VTermKey specialKeyOf(const QKeyEvent &key);
/// What any other key sends, as in xterm: with modifiers, libvterm would send sequences that shells do not know.
QByteArray bytesOf(const QKeyEvent &key);

VTermModifier modifiersOf(Qt::KeyboardModifiers modifiers);
