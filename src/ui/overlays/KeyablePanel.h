#pragma once

#include <QPointer>
#include <QWidget>

class QLineEdit;

/// A round panel that floats inside a window and has the keyboard: the snippet picker, the palette. It is a widget
/// and no window, because Wayland lets no program place a window.
///
/// Making it shows it. A click beside it dismisses it, and so does a command that takes the keyboard elsewhere.
class KeyablePanel final : public QWidget {
    Q_OBJECT
public:
    /// `content` has a fixed size and no ground. Its lower edge lies `lift` above the middle of the window, as far as
    /// there is room.
    KeyablePanel(QWidget *content, QWidget *window, int lift = 0);

    /// Gives the keyboard back, hides the panel and deletes it later.
    void dismiss();

    /// The top of such a panel: `field` in large letters behind a magnifying glass, then `accessory`, if any.
    static QWidget *makeSearchBar(QLineEdit *field, const QString &placeholder, QWidget *accessory = nullptr);

protected:
    bool event(QEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;

private:
    void coverWindow();
    void dismissIfKeyboardLeft();

    QWidget *m_content;
    int m_lift;
    QPointer<QWidget> m_previousFocus;
};
