#pragma once

#include <QTimer>
#include <QWidget>

class ToastManager;

/// Keeps what is typed away from another connection's tab until the user has seen that it came up.
///
/// Who asks for a connection and waits for it is given the keyboard when it opens. Everybody else is busy: they have
/// turned to something since, or another program has asked. Then the keyboard stays where it is, and if that is the tab
/// which goes, it rests here.
class SwitchGuard final : public QWidget {
    Q_OBJECT
public:
    /// `tabArea` is what holds the tabs.
    explicit SwitchGuard(QWidget *tabArea);
    ~SwitchGuard() override;

    /// Whether the user has been waiting for the connection that has just opened.
    bool isAwaited() const;

    /// For a tab that comes up unawaited, while the one before it is still visible; `isFirst` if there was none.
    void begin(bool isFirst);
    /// Comes by itself when the keyboard enters the tabs.
    void end();
    /// What is pressed now was meant for the tab that has gone, so neither clicks nor commands may reach the visible one.
    bool isActive() const { return m_reaction.isActive(); }

signals:
    /// The user wants to type in the visible tab.
    void acknowledged();

protected:
    bool event(QEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    bool m_isAskedFromOutside = false;
    /// Whoever comes from another program may still be typing what was meant for that; after a pause they no longer are.
    bool m_endsWithPause = false;
    QTimer m_pause;
    QTimer m_reaction;
    ToastManager *m_toasts;
};
