#pragma once

#include "engines/mongo/documents/MongoBSONDocument.h"
#include "engines/mongo/driver/MongoClient.h"
#include "engines/mongo/MongoCollectionEntry.h"
#include "engines/mongo/shell/MongoRequest.h"
#include "model/SchemaInfo.h"
#include "model/engine/EngineQueue.h"

/// The blocking operations of one request. They run in a server session of their own, which a stop kills from a second
/// client; some hosted look-alikes of MongoDB have no sessions, and their work cannot be stopped. All throw
/// DatabaseError, which has the server's code when it was the server that refused.
class MongoSession {
public:
    MongoSession(MongoClient &client, std::stop_token stop) : m_client(client), m_stop(std::move(stop)) { }

    const MongoTarget &target() const { return m_client.target(); }
    const std::stop_token &stopToken() const { return m_stop; }

    /// What follows may change data, so that a line which breaks leaves open whether it did.
    void expectChanges() { m_mayChangeData = true; }

    QStringList listDatabases();
    QList<MongoCollectionEntry> listCollections(const QString &database);
    QList<IndexInfo> listIndexes(const QString &database, const QString &collection);

    MongoDocuments find(const QString &database, const MongoRequest::Find &request);
    MongoDocuments aggregate(const QString &database, const MongoRequest::Aggregate &request);
    qint64 countDocuments(const QString &database, const MongoRequest::Count &request);
    /// What the collection's metadata says, at the same price for any size.
    qint64 estimateCount(const QString &database, const QString &collection);
    MongoBSONDocument runCommand(const QString &database, const QString &commandJSON);

private:
    class DraftDocument;

    /// Options that put a call into this session, which begins with the first call.
    DraftDocument sessionOptions(const char *failurePrefix);
    void begin(const char *failurePrefix);
    MongoBSONDocument runCommand(const QString &database, const MongoBSONDocument &command, const char *failurePrefix);
    MongoHandle<mongoc_collection_t, mongoc_collection_destroy> openCollection(const QString &database,
                                                                               const QString &collection);
    /// Takes over the cursor.
    MongoDocuments drainCursor(mongoc_cursor_t *owned, const char *failurePrefix);
    [[noreturn]] void fail(const char *prefix, const bson_error_t &error) const;

    MongoClient &m_client;
    std::stop_token m_stop;
    bool m_hasBegun = false;
    bool m_mayChangeData = false;
    /// Null where the server has no sessions.
    MongoHandle<mongoc_client_session_t, mongoc_client_session_destroy> m_session;
    // Goes first: the driver gives the session's identifier to the next request, which no late kill must hit.
    std::optional<CancelOnStop> m_killOnStop;
};
