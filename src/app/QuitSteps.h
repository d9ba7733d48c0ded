#pragma once

#include "ui/overlays/Questions.h"

#include <QTimer>
#include <functional>
#include <map>

/// What is done, in order, between saving the tabs and ending the process. A step that fails or overruns its limit is
/// logged, and the next one begins: nothing may keep a program without a window alive.
class QuitSteps final : public QObject {
    Q_OBJECT
public:
    /// In the order in which they run. Within a stage, steps run as they were added.
    enum class Stage {
        /// No more requests are taken from outside.
        stopServing,
        /// Work and child processes end, while the active session is still open.
        endWork,
        disconnect,
        /// What the sessions were using is shut down.
        release,
    };
    using Work = std::function<QCoro::Task<>()>;
    /// Asked before the program ends.
    using Questions = std::function<QList<Question>()>;

    QuitSteps();

    /// `name` is for the log. The work may be a lambda with captures: it is kept until it has ended.
    void add(Stage stage, QString name, std::chrono::milliseconds limit, Work work);
    /// For work that is done when the call returns.
    void add(Stage stage, QString name, std::function<void()> work);

    void addQuestions(Questions questions) { m_questions << std::move(questions); }
    QList<Question> questions() const;

    /// Once.
    void run() { beginNext(); }

signals:
    void finished();

private:
    struct Step {
        QString name;
        std::chrono::milliseconds limit;
        Work work;
    };

    void beginNext();
    QCoro::Task<> perform(Step step);

    QList<Questions> m_questions;
    std::multimap<Stage, Step> m_waiting;
    QString m_currentName;
    int m_stepsBegun = 0;
    QTimer m_limit;
};
