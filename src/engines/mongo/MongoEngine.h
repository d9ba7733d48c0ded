#pragma once

#include "engines/mongo/MongoCapabilities.h"
#include "engines/mongo/MongoCollectionEntry.h"
#include "engines/mongo/documents/MongoBSONDocument.h"
#include "engines/mongo/shell/MongoRequest.h"
#include "model/connection/Connection.h"
#include "model/engine/EngineQueue.h"

/// One connection to a MongoDB server or cluster. Make it with std::make_shared. It refuses no writes.
class MongoEngine final : public DocumentDatabaseEngine {
public:
    /// With `tunnelPort` all traffic goes to that port of 127.0.0.1, while the connection still names the real server,
    /// against which its certificate is checked.
    explicit MongoEngine(Connection connection, std::optional<QString> password = {},
                         std::optional<int> tunnelPort = {});
    ~MongoEngine() override;

    DatabaseType databaseType() const override { return DatabaseType::mongodb; }
    bool onlyReads(const QString &text) const override;
    QFuture<void> connect(std::stop_token stop = {}) override;
    /// Ends within three seconds, also when the server no longer answers.
    QFuture<void> disconnect() override;
    QFuture<void> checkConnection() override;
    /// Views stand among the tables. A collection's columns are sampled once for each connection. No other request waits
    /// for this one.
    QFuture<SchemaInfo> fetchSchema(std::stop_token stop = {}) override;
    /// The same at once, without columns and indexes.
    QFuture<SchemaInfo> fetchNames(std::stop_token stop = {});

    /// Read while connecting; nothing when the server did not tell.
    std::optional<MongoServerVersion> serverVersion() const;
    MongoCapabilities capabilities() const { return { serverVersion() }; }

    /// In the server's order, without "admin", "local" and "config".
    QFuture<QStringList> listDatabases(std::stop_token stop = {});
    /// Sorted by name, without the system's own.
    QFuture<QList<MongoCollectionEntry>> listCollections(QString database, std::stop_token stop = {});

    /// The documents themselves, and without a limit of the engine's own; makeQueryResult makes a table of them.
    QFuture<MongoDocuments> find(QString database, MongoRequest::Find request, std::stop_token stop = {});
    /// All documents that the pipeline yields.
    QFuture<MongoDocuments> aggregate(QString database, MongoRequest::Aggregate request, std::stop_token stop = {});
    /// Any request, as a table with the time it took. A find that names no limit gets this one.
    static constexpr qint64 defaultFindLimit = 100;
    QFuture<QueryResult> execute(MongoRequest request, QString database, std::stop_token stop = {});
    /// That limit was reached, so there may be more documents.
    static bool hasCutRows(const MongoRequest &request, qint64 rowCount);
    /// The server's reply as Extended JSON, for parseMongoExplainPlan. A verbosity that the request names itself holds.
    QFuture<QueryPlanResult> explain(MongoRequest request, QString database, ExplainVerbosity verbosity,
                                     std::stop_token stop = {});

private:
    struct Link;

    /// Runs `work(MongoSession &, Link &)` in its turn. The work must not refer to the engine.
    template <typename Work> auto onQueue(std::stop_token stop, Work work);

    const Connection m_connection;
    const std::optional<QString> m_password;
    const std::optional<int> m_tunnelPort;

    mutable std::mutex m_versionMutex;
    std::optional<MongoServerVersion> m_serverVersion;

    /// Null while not connected. Touched on the queue only.
    std::shared_ptr<Link> m_link;
    EngineQueue m_queue { *this, "brindle.mongo" };
    EngineQueue m_samplingQueue { *this, "brindle.mongo.samples" };
};
