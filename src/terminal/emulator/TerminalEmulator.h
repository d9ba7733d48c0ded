#pragma once

#include "terminal/emulator/TerminalScreen.h"

#include <QObject>
#include <memory>

class QKeyEvent;
struct VTerm;

/// A terminal without its window: turns what a program writes into lines, and keys, mouse and pasted text into the
/// bytes that the program reads. A program can ask for the standard reports, none of which repeats a text of its own;
/// it reaches neither the clipboard nor the window.
class TerminalEmulator final : public QObject {
    Q_OBJECT

public:
    enum class CursorShape { block, underline, bar };
    /// As the reports number them.
    enum class MouseButton { left = 1, middle, right, wheelUp, wheelDown };

    /// Sizes are columns by rows.
    static constexpr QSize smallestSize { 2, 2 };

    TerminalEmulator();
    ~TerminalEmulator() override;

    /// The bytes may end anywhere, also within a character.
    void feed(QByteArrayView bytes);
    /// Undoes what a program that has ended may have left switched on. The text stays.
    void resetModes();
    void resize(QSize size);

    const TerminalScreen &screen() const { return m_isAlternate ? m_alternate : m_primary; }
    TerminalScreen::LineRange takeChangedLines() { return activeScreen().takeChangedLines(); }
    /// The screen of programs that fill the terminal, which has no scroll-back.
    bool showsAlternateScreen() const { return m_isAlternate; }
    TerminalPosition cursor() const;
    bool isCursorVisible() const { return m_isCursorVisible; }
    CursorShape cursorShape() const { return m_cursorShape; }
    bool wantsMouse() const { return m_wantsMouse; }

    /// False for a key that sends nothing.
    bool pressKey(const QKeyEvent &key);
    void type(const QString &text);
    /// Without control characters, so that no text can end the paste early and have its rest taken for typing.
    void paste(const QString &text);
    void moveMouse(QPoint cell, Qt::KeyboardModifiers modifiers);
    void setMouseButton(MouseButton button, bool isPressed, Qt::KeyboardModifiers modifiers);
    void reportFocus(bool hasFocus);

signals:
    void changed();
    /// Positions no longer mean the text that they did: after a resize, or a switch of screens.
    void rearranged();
    void resized();
    /// For the program, from the user.
    void typed(const QByteArray &bytes);
    /// For the program, because it asked.
    void answered(const QByteArray &bytes);

private:
    struct Callbacks;

    TerminalScreen &activeScreen() { return m_isAlternate ? m_alternate : m_primary; }
    bool sendOutput();

    TerminalScreen m_primary;
    TerminalScreen m_alternate;
    std::unique_ptr<VTerm, void (*)(VTerm *)> m_terminal;
    /// The start of a character whose rest is still to come.
    QByteArray m_unfinished;
    QByteArray m_output;
    TerminalStyle m_pen;
    CursorShape m_cursorShape = CursorShape::block;
    bool m_isAlternate = false;
    bool m_isCursorVisible = true;
    bool m_wantsMouse = false;
};
