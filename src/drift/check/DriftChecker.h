#pragma once

#include "drift/check/DriftNotifications.h"
#include "drift/check/ORMSchemaParser.h"
#include "drift/check/prisma/PrismaCLIResolver.h"
#include "platform/Asker.h"
#include "platform/waiting/LatestRequest.h"
#include "wire/ConnectRecords.h"

#include <QHash>

class DatabaseEngine;
struct Connection;

/// A project that `brin` has opened, and the one connection with which it may be compared.
struct DriftProject : ORMProject {
    /// Nothing when the request comes from no folder. In a folder without an ORM project `ormName` is empty.
    static std::optional<DriftProject> from(const CLIConnectRequest &request, const Connection &connection);

    QUuid connectionID;
    QString ormName;
    std::optional<PrismaProjectContext> prismaContext;
    std::optional<QString> prismaContextError;
    /// `isForeignToProject`, asked before each fix, since the project's settings may have changed.
    std::function<std::optional<bool>()> isForeign = [] { return std::nullopt; };
};

/// Checks the project that was opened last, announces each outcome and keeps the last. For the main thread.
class DriftChecker final : public QObject {
    Q_OBJECT
public:
    /// Null while that connection is not the open one.
    using EngineSource = std::function<std::shared_ptr<DatabaseEngine>(const QUuid &connectionID)>;
    /// Whether this code may run. A stop withdraws the question.
    using ConsentPrompt = std::function<QCoro::Task<bool>(ResolvedPrismaCLI, std::stop_token, Asker)>;

    explicit DriftChecker(EngineSource engineOf, QObject *parent = nullptr);

    /// Without it only a Prisma program runs that the user has agreed to before.
    void setConsentPrompt(ConsentPrompt prompt) { m_askForConsent = std::move(prompt); }
    /// From now on it answers `brindleDriftRefreshRequested` and `brindleFixRequested`.
    void observeDriftNotifications();

    /// Forgets the last outcome, and stops all checks: they announce nothing.
    void setProject(std::optional<DriftProject> project);
    /// Null when the project, if there is one, belongs to another connection.
    const DriftProject *projectOf(const QUuid &connectionID) const;

    // At most one is present.
    const std::optional<DriftResult> &lastDriftResult() const { return m_lastResult; }
    const std::optional<DriftCheckFailure> &lastDriftFailure() const { return m_lastFailure; }
    bool isChecking() const { return m_runningChecks > 0; }

    /// Replaces the check that it started before. Without a schema it reads the database's anew.
    void startDriftCheck(std::optional<SchemaInfo> liveSchema = {}, Asker asker = {});
    /// A check beside that one. Throws DriftCheckFailure, or UserCancelled when it was stopped or overtaken.
    QCoro::Task<DriftResult> performDriftCheck(std::optional<SchemaInfo> liveSchema = {}, std::stop_token stop = {},
                                               Asker asker = {});

    /// By a table's name: how the project spells it, where that is in other letter case. Empty after any failure.
    QCoro::Task<QHash<QString, QString>> ormTableNotes(QList<TableInfo> tables, std::stop_token stop = {}) const;

signals:
    void projectChanged();
    void isCheckingChanged();
    /// The database's, as a check has just found it.
    void liveSchemaRead(const QUuid &connectionID, const SchemaInfo &schema);

private:
    QCoro::Task<DriftResult> check(std::optional<SchemaInfo> liveSchema, std::stop_token stop, Asker asker);
    QCoro::Task<DriftResult> compareWithParser(DriftProject project, std::optional<SchemaInfo> liveSchema,
                                               std::stop_token stop);
    QCoro::Task<DriftResult> askPrisma(DriftProject project, std::stop_token stop, Asker asker);
    void countChecks(int change);
    void handleFixSignal(const DriftFixSignal &signal) const;

    EngineSource m_engineOf;
    ConsentPrompt m_askForConsent;
    std::optional<DriftProject> m_project;
    std::optional<DriftResult> m_lastResult;
    std::optional<DriftCheckFailure> m_lastFailure;
    int m_runningChecks = 0;
    LatestRequest m_projects;
    /// Stopped when the project is replaced.
    std::stop_token m_projectEnd = m_projects.begin();
    LatestRequest m_startedCheck;
};
