#pragma once

#include "platform/Error.h"

#include <QCoroTask>
#include <QMap>
#include <QStringList>
#include <chrono>
#include <stop_token>

struct SnapshotProcessSpec {
    /// A path.
    QString executable;
    QStringList arguments;
    /// On top of the program's own variables. Passwords travel here and nowhere else.
    QMap<QString, QString> environment;
    /// Begins the report of its failure, as "On the destination, ".
    QString place = {};
};

class SnapshotProcessError final : public Error {
public:
    enum class Kind { executableNotFound, launchFailed, failed, timedOut };

    static SnapshotProcessError executableNotFound(const QString &path);
    static SnapshotProcessError launchFailed(const QString &reason);
    static SnapshotProcessError failed(const QString &program, int exitCode, const QString &diagnostic);
    static SnapshotProcessError timedOut(const QString &program);

    Kind kind() const { return m_kind; }

private:
    SnapshotProcessError(Kind kind, QString message) : Error(std::move(message)), m_kind(kind) { }

    Kind m_kind;
};

/// Runs `docker`, `pg_dump` and `psql`. Failures are SnapshotProcessError, without the secrets of the environment; a
/// stop ends with UserCancelled. Either way the programs and all that they have started are gone by then.
namespace SnapshotProcessRunner {

/// Gives the standard output. An exit code other than 0 is a failure.
QCoro::Task<QString> run(SnapshotProcessSpec program, std::chrono::milliseconds limit, std::stop_token stop = {});

/// All at once, each reading what the one before writes. The failure that is reported is the one that caused the others.
QCoro::Task<> runSchemaPipeline(QList<SnapshotProcessSpec> programs, std::chrono::milliseconds limit,
                                std::stop_token stop = {});

}
