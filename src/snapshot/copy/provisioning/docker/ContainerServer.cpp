#include "snapshot/copy/provisioning/docker/ContainerServer.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/Stopping.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"

#include <QDeadlineTimer>
#include <QRegularExpression>

using namespace std::chrono_literals;

static QCoro::Task<> throwIfDead(QString container, std::stop_token stop)
{
    if (const std::optional<QString> lastWords = co_await lastWordsOf(container, stop))
        throw LocalSnapshotProvisioningError::dockerContainerDied(*lastWords);
}

QCoro::Task<QString> describePublishedPort(QString container, QString docker, std::stop_token stop)
{
    QString answer;
    std::exception_ptr failure;
    try {
        answer = (co_await runDocker(docker, { "port", container, "5432/tcp" }, 10s, stop)).trimmed();
    } catch (const SnapshotProcessError &) {
        failure = std::current_exception();
    }
    if (answer.isEmpty())
        co_await throwIfDead(container, stop); // its ports went with it
    if (failure)
        std::rethrow_exception(failure);
    co_return answer;
}

std::optional<int> parsePublishedPort(const QString &description)
{
    static const QRegularExpression port(R"(:(\d{1,5})$)", QRegularExpression::MultilineOption);
    const QRegularExpressionMatch match = port.match(description);
    return match.hasMatch() ? std::optional(match.captured(1).toInt()) : std::nullopt;
}

QCoro::Task<std::shared_ptr<PostgreSQLEngine>> waitForPostgreSQL(QString container, Connection connection,
                                                                 QString password, std::stop_token stop)
{
    const QString wrongPassword = "28P01";
    const auto engine = std::make_shared<PostgreSQLEngine>(connection, password);
    for (const QDeadlineTimer deadline(2min); !deadline.hasExpired();) {
        try {
            co_await asTask(engine->connect(stop));
            co_return engine;
        } catch (const DatabaseError &error) {
            throwIfStopped(stop);
            if (error.sqlState() == wrongPassword) // waiting would not change that
                throw;
        }
        co_await throwIfDead(container, stop);
        co_await asTask(pauseOf(500ms));
    }
    throw LocalSnapshotProvisioningError::dockerDidNotBecomeReady();
}
