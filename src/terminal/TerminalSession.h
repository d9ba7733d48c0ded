#pragma once

#include <QCoroTask>
#include <QDeadlineTimer>
#include <QPointer>
#include <QProcessEnvironment>
#include <QUuid>
#include <QWidget>
#include <chrono>
#include <memory>
#include <optional>
#include <stop_token>

class RestartableTerminalView;
class TerminalEmulator;
class TerminalLink;

/// One program on a terminal, and the view that shows it. After the program's end, Return starts it again.
/// A session that is deleted while its program runs ends it, without waiting.
class TerminalSession final : public QObject {
    Q_OBJECT

public:
    enum class State { idle, running, terminated };

    /// `environment` is all that the program gets.
    TerminalSession(QProcessEnvironment environment, QString label);
    ~TerminalSession() override;

    const QUuid &id() const { return m_id; }
    const QString &label() const { return m_label; }
    State state() const { return m_state; }

    /// To be put into any layout, and moved from one to another. It goes with the session; when a parent deletes it
    /// sooner, the next call gives a new one that shows the same.
    QWidget *view();

    /// Only while idle. A program that cannot start ends the session without a code, and the view says why.
    void start(const QString &executable, const QStringList &arguments, const std::optional<QString> &workingDirectory);
    /// What gets what is typed, unless that is the shell at its prompt: a program, or the shell while it asks something
    /// or is busy itself, as with the user's start files.
    std::optional<QString> programInForeground() const;
    /// Lets the shell finish what takes only a moment, such as its start.
    QCoro::Task<> settle();
    /// What the user types while this lives is meant for the client that is about to start. Only a question that stands
    /// in the terminal gets its answer at once, and Ctrl+C what runs. What no client has taken at the end is dropped, with
    /// all that still follows in one go: the shell would run it, and SQL's ">" overwrites files.
    [[nodiscard]] std::shared_ptr<void> holdKeys();
    /// Ends the hold as soon as the client whose command was just typed takes keys, or has ended.
    QCoro::Task<> handKeysToClient(std::shared_ptr<void> held);
    /// Types the text and a line feed, while the program runs.
    void sendLine(const QString &text);
    /// The same, in place of what the user has begun to type or runs. Fails if Ctrl+C does not end that.
    QCoro::Task<> replaceLine(QString text);

    /// Hangs up; what is left of the program's group after `grace`, two seconds at most, is killed. Is over when the
    /// program is gone and `terminated` was sent, and at once when none runs.
    QCoro::Task<> terminate(std::chrono::milliseconds grace);

signals:
    /// At every end of the program. The code is the status word of `waitpid`, undecoded: 256 for `exit 1`.
    void terminated(std::optional<int> exitCode);

private:
    QCoro::Task<> runProgram();
    QCoro::Task<> dropLine();
    void takeKeys(const QByteArray &keys);
    QCoro::Task<> dropKeys();
    void send(const QByteArray &bytes);
    void hangUp();
    void setState(State state);
    void handleProcessExit(std::optional<int> exitCode);
    void restart();

    const QUuid m_id = QUuid::createUuid();
    const QString m_label;
    const QProcessEnvironment m_environment;
    State m_state = State::idle;
    QString m_executable;
    QStringList m_arguments;
    std::optional<QString> m_workingDirectory;
    std::unique_ptr<TerminalEmulator> m_emulator;
    std::unique_ptr<TerminalLink> m_link;
    /// Since the program was started.
    bool m_isTypedInto = false;
    int m_holds = 0;
    QByteArray m_heldKeys;
    /// The hand that has typed them rests from then on.
    QDeadlineTimer m_pause;
    /// By the user, since the keys are held.
    bool m_isInterrupted = false;
    /// Until then it may still be starting.
    QDeadlineTimer m_start;
    std::stop_source m_stop;
    std::stop_source m_endOfGrace;
    QPointer<RestartableTerminalView> m_view;
};
