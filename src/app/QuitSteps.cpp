#include "app/QuitSteps.h"

#include "platform/waiting/Await.h"
#include "platform/Error.h"
#include "platform/Log.h"

QuitSteps::QuitSteps()
{
    connect(&m_limit, &QTimer::timeout, this, [this] {
        logError("QuitSteps", m_currentName + " took too long");
        beginNext();
    });
}

void QuitSteps::add(Stage stage, QString name, std::chrono::milliseconds limit, Work work)
{
    m_waiting.emplace(stage, Step { std::move(name), limit, std::move(work) });
}

void QuitSteps::add(Stage stage, QString name, std::function<void()> work)
{
    add(stage, std::move(name), {}, [work = std::move(work)]() -> QCoro::Task<> { co_return work(); });
}

QList<Question> QuitSteps::questions() const
{
    QList<Question> all;
    for (const Questions &each : m_questions)
        all << each();
    return all;
}

void QuitSteps::beginNext()
{
    m_limit.stop();
    ++m_stepsBegun;
    if (m_waiting.empty())
        emit finished();
    else
        launch(perform(std::move(m_waiting.extract(m_waiting.begin()).mapped())));
}

QCoro::Task<> QuitSteps::perform(Step step)
{
    const int number = m_stepsBegun;
    m_currentName = step.name;
    m_limit.start(step.limit);
    try {
        co_await awaitFor(this, step.work());
    } catch (const std::exception &error) {
        logError("QuitSteps", step.name + " failed: " + errorMessage(error));
    }
    if (number == m_stepsBegun)
        beginNext();
}
