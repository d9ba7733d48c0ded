#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QWidget>

class ElidedLabel;
class Label;
class QDialog;
class QPushButton;
class QToolButton;

/// The place for what the user has not asked for, or no longer waits for: questions of agents, a connect that has failed
/// meanwhile. There the sheets wait, one after the other, each as one line that covers nothing and takes the keyboard from
/// nobody. The user opens the sheet from there, or refuses it.
class QuestionBar final : public QWidget {
    Q_OBJECT
public:
    /// What is pressed sooner after something has appeared was meant for what was there before.
    static constexpr std::chrono::milliseconds reactionTime { 700 };

    /// `place` is empty room in the main window. While that is out of sight, the bar lies in a corner of the screen.
    explicit QuestionBar(QWidget *place);

    /// Null without a main window.
    static QuestionBar *shared();

    struct Waiting {
        QDialog *sheet;
        /// Begins with who asks, like "An AI agent wants to connect to “Ledger”." Empty for what the user's own doing waits for.
        QString request;
        /// It asks nothing.
        bool isNotice = false;
        /// The user has turned to it.
        std::function<void()> open;
    };
    void add(Waiting waiting);
    /// Opens the sheet that the user's own doing waits for. False if there is none.
    bool openOwn();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    bool forget(const QObject *sheet);
    void remove(const QObject *sheet);
    void showFirst();
    void refuseUnseen();
    void settle();
    void lieIn(const QRect &room);
    void answer(const std::function<void(const Waiting &)> &action);

    QWidget *m_place;
    ElidedLabel *m_headline;
    ElidedLabel *m_detail;
    Label *m_further;
    QPushButton *m_open;
    QToolButton *m_refuse;
    QList<Waiting> m_waiting;
    QElapsedTimer m_sinceShown;
    /// Where the keyboard was before the user went to the bar.
    QPointer<QWidget> m_focusBefore;
};
