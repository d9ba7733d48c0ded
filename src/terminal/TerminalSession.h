#pragma once

#include <QCoroTask>
#include <QPointer>
#include <QProcessEnvironment>
#include <QUuid>
#include <QWidget>
#include <chrono>
#include <functional>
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
    /// What must be done before the program can start. Gives its further arguments.
    using Preparation = std::function<QCoro::Task<QStringList>()>;

    /// `environment` is all that the program gets.
    TerminalSession(QProcessEnvironment environment, QString label);
    ~TerminalSession() override;

    const QUuid &id() const { return m_id; }
    const QString &label() const { return m_label; }
    State state() const { return m_state; }
    /// The user has typed something.
    bool isUsed() const { return m_isUsed; }
    /// In which the program in the foreground works now. Empty if there is none, or it is another user's.
    QString folder() const;

    /// To be put into any layout, and moved from one to another. It goes with the session; when a parent deletes it
    /// sooner, the next call gives a new one that shows the same.
    QWidget *view();

    /// Only while idle. A program that cannot start ends the session without a code, and the view says why.
    ///
    /// What is typed during a preparation is kept for the program. After one that failed Return begins it anew, and once it
    /// has succeeded it counts for good.
    void start(const QString &executable, const QStringList &arguments, const std::optional<QString> &workingDirectory,
               const Preparation &prepare = {});

    /// Hangs up; what is left of the program's group after `grace`, two seconds at most, is killed. Is over when the
    /// program is gone and `terminated` was sent, and at once when none runs.
    QCoro::Task<> terminate(std::chrono::milliseconds grace);

signals:
    /// At every end of the program. The code is the status word of `waitpid`, undecoded: 256 for `exit 1`.
    void terminated(std::optional<int> exitCode);

private:
    QCoro::Task<> runProgram();
    void type(const QByteArray &keys);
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
    /// Empty once it is done.
    Preparation m_prepare;
    std::unique_ptr<TerminalEmulator> m_emulator;
    /// While the program runs.
    std::unique_ptr<TerminalLink> m_link;
    QByteArray m_typedAhead;
    bool m_isUsed = false;
    std::stop_source m_stop;
    std::stop_source m_endOfGrace;
    QPointer<RestartableTerminalView> m_view;
};
