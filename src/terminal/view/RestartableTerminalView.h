#pragma once

#include "terminal/view/TerminalDisplay.h"

#include <QClipboard>
#include <QDeadlineTimer>

/// The terminal as the user works in it: keys, input methods, mouse, copy and paste. While a program takes the mouse,
/// Shift gives it back for selecting.
class RestartableTerminalView final : public TerminalDisplay {
    Q_OBJECT

public:
    explicit RestartableTerminalView(TerminalEmulator &emulator);

    /// While set, Return is not typed but asks for a restart. Behind other keys it ends a line that was meant for the program
    /// which is gone: the next one would get only what follows.
    void setEnterTriggersRestart(bool triggersRestart);

    QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;

signals:
    void restartRequested();

protected:
    bool event(QEvent *event) override;
    bool focusNextPrevChild(bool) override { return false; } // Tab is the program's
    void keyPressEvent(QKeyEvent *event) override;
    void inputMethodEvent(QInputMethodEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    struct Drag {
        TerminalSelection::Unit unit;
        TerminalPosition anchor;
        QPoint point;
    };

    bool claimsKey(const QKeyEvent &key) const;
    bool runOwnKey(QKeyCombination key);
    void copy(QClipboard::Mode mode);
    void paste(QClipboard::Mode mode);
    void selectAll();

    bool isForProgram(const QInputEvent &event) const;
    void reportButton(const QMouseEvent &event, bool isPressed);
    TerminalPosition selectionEdgeAt(QPoint point, TerminalSelection::Unit unit) const;
    void beginDrag(QPoint point, TerminalSelection::Unit unit);
    void followDrag();
    void scrollWithDrag();

    std::optional<Drag> m_drag;
    QTimer m_dragScrollTimer;
    QDeadlineTimer m_tripleClickDeadline;
    int m_wheelRest = 0;
    bool m_enterTriggersRestart = false;
    bool m_isInLostLine = false;
};
