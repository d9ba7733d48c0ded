#include "engines/mongo/driver/MongoSession.h"

#include "engines/mongo/documents/MongoBSONValue.h"
#include "model/engine/MemoryGuard.h"
#include "model/result/ColumnFormat.h"
#include "platform/json/JsonSyntax.h"
#include "platform/text/CountText.h"

/// A document that is still being filled. No MongoHandle, since a template would drop the alignment of bson_t.
class MongoSession::DraftDocument {
public:
    bson_t *get() const { return m_raw; }

private:
    bson_t *m_raw = bson_new();
    MongoBSONDocument m_owner { m_raw };
};

namespace {

constexpr const char *cursorFailure = "MongoDB cursor: ";

// The driver ends the program over an empty name, and would cut one at a NUL or take a database's dot for the
// beginning of the collection.

QByteArray checkedName(const char *kind, const QString &name)
{
    if (name.isEmpty() || name.contains(QChar::Null))
        throw DatabaseError::queryFailed(QString("Invalid %1 name: %2").arg(kind, jsonStringLiteral(name)));
    return name.toUtf8();
}

QByteArray checkedDatabaseName(const QString &name)
{
    if (name.contains('.'))
        throw DatabaseError::queryFailed("Invalid database name: " + jsonStringLiteral(name));
    return checkedName("database", name);
}

MongoBSONDocument parseFilter(const QString &json)
{
    return MongoBSONDocument::fromJSON(json.isEmpty() ? "{}" : json, "Invalid filter JSON: ");
}

void appendJSON(bson_t *parent, const char *key, const QString &json)
{
    BSON_APPEND_DOCUMENT(parent, key,
                         MongoBSONDocument::fromJSON(json, QString("Invalid JSON for `%1`: ").arg(key)).raw());
}

QStringList indexColumns(const MongoBSONDocument &index)
{
    QStringList columns;
    bson_iter_t key, field;
    if (bson_iter_init_find(&key, index.raw(), "key") && BSON_ITER_HOLDS_DOCUMENT(&key)
        && bson_iter_recurse(&key, &field)) {
        while (bson_iter_next(&field))
            columns.append(fromUtf8(bson_iter_key(&field)));
    }
    return columns;
}

}

QStringList MongoSession::listDatabases()
{
    // The driver's own function takes the reply's form on trust, and ends the program over any other.
    const MongoBSONDocument command(BCON_NEW("listDatabases", BCON_INT32(1), "nameOnly", BCON_BOOL(true)));
    const MongoBSONDocument reply = runCommand("admin", command, "listDatabases: ");
    QStringList names;
    bson_iter_t databases, database, name;
    if (bson_iter_init_find(&databases, reply.raw(), "databases") && bson_iter_recurse(&databases, &database)) {
        while (bson_iter_next(&database)) {
            if (bson_iter_recurse(&database, &name) && bson_iter_find(&name, "name"))
                names.append(MongoBSONValue::read(name).string().value_or(""));
        }
    }
    names.removeIf([](const QString &name) { return QStringList { "", "admin", "local", "config" }.contains(name); });
    return names;
}

QList<MongoCollectionEntry> MongoSession::listCollections(const QString &database)
{
    constexpr const char *failure = "listCollections: ";
    const MongoHandle<mongoc_database_t, mongoc_database_destroy> handle(
        mongoc_client_get_database(m_client.raw(), checkedDatabaseName(database)));
    // With these two a user who may read only some of the collections is told those, and not refused.
    const DraftDocument options = sessionOptions(failure);
    BSON_APPEND_BOOL(options.get(), "nameOnly", true);
    BSON_APPEND_BOOL(options.get(), "authorizedCollections", true);
    QList<MongoCollectionEntry> entries;
    for (const MongoBSONDocument &entry :
         drainCursor(mongoc_database_find_collections_with_opts(handle.get(), options.get()), failure)) {
        using Kind = MongoCollectionEntry::Kind;
        const auto name = MongoBSONValue::ofField(entry, "name").string();
        const auto type = MongoBSONValue::ofField(entry, "type").string();
        if (name && !name->startsWith("system."))
            entries.append({ *name, fromRawValue<Kind>(type.value_or("")).value_or(Kind::collection) });
    }
    std::ranges::sort(entries, {}, [](const MongoCollectionEntry &entry) { return entry.name.toStdString(); });
    return entries;
}

QList<IndexInfo> MongoSession::listIndexes(const QString &database, const QString &collection)
{
    const auto handle = openCollection(database, collection);
    QList<IndexInfo> indexes;
    for (const MongoBSONDocument &index :
         drainCursor(mongoc_collection_find_indexes_with_opts(handle.get(), sessionOptions(cursorFailure).get()),
                     cursorFailure)) {
        const bool isUnique = MongoBSONValue::ofField(index, "unique").databaseValue == DatabaseValue::boolean(true);
        const DatabaseValue condition = MongoBSONValue::ofField(index, "partialFilterExpression").databaseValue;
        if (const auto name = MongoBSONValue::ofField(index, "name").string()) {
            indexes.append({ .name = *name,
                             .columns = indexColumns(index),
                             .isUnique = isUnique,
                             .indexType = "btree",
                             .predicate = condition.isNull() ? std::nullopt : std::optional(condition.description()) });
        }
    }
    return indexes;
}

MongoDocuments MongoSession::find(const QString &database, const MongoRequest::Find &request)
{
    const MongoBSONDocument filter = parseFilter(request.filter);
    const DraftDocument options = sessionOptions(cursorFailure);
    const auto &[sort, projection, limit, skip] = request.options;
    if (skip > 0)
        BSON_APPEND_INT64(options.get(), "skip", *skip);
    if (limit > 0)
        BSON_APPEND_INT64(options.get(), "limit", *limit);
    if (sort && !sort->isEmpty())
        appendJSON(options.get(), "sort", *sort);
    if (projection && !projection->isEmpty())
        appendJSON(options.get(), "projection", *projection);
    const auto handle = openCollection(database, request.collection);
    return drainCursor(mongoc_collection_find_with_opts(handle.get(), filter.raw(), options.get(), nullptr),
                       cursorFailure);
}

MongoDocuments MongoSession::aggregate(const QString &database, const MongoRequest::Aggregate &request)
{
    const DraftDocument stages;
    for (qsizetype index = 0; index < request.pipeline.size(); ++index)
        appendJSON(stages.get(), QByteArray::number(index), request.pipeline[index]);
    const MongoBSONDocument pipeline(BCON_NEW("pipeline", BCON_ARRAY(stages.get())));
    const auto handle = openCollection(database, request.collection);
    return drainCursor(mongoc_collection_aggregate(handle.get(), MONGOC_QUERY_NONE, pipeline.raw(),
                                                   sessionOptions(cursorFailure).get(), nullptr),
                       cursorFailure);
}

qint64 MongoSession::estimateCount(const QString &database, const QString &collection)
{
    // The library's own function takes no session, without which a stop could not end it.
    const MongoBSONDocument command(BCON_NEW("count", BCON_UTF8(collection.toUtf8().constData())));
    const MongoBSONDocument reply = runCommand(database, command, "count: ");
    bson_iter_t count;
    return bson_iter_init_find(&count, reply.raw(), "n") ? bson_iter_as_int64(&count) : 0;
}

qint64 MongoSession::countDocuments(const QString &database, const MongoRequest::Count &request)
{
    constexpr const char *failure = "countDocuments: ";
    const MongoBSONDocument filter = parseFilter(request.filter);
    bson_error_t error;
    const qint64 count
        = mongoc_collection_count_documents(openCollection(database, request.collection).get(), filter.raw(),
                                            sessionOptions(failure).get(), nullptr, nullptr, &error);
    if (count < 0)
        fail(failure, error);
    return count;
}

/// A server answers "ok" also to a write that it has refused, or a part of it.
static void throwIfRefused(const MongoBSONDocument &reply, const char *failurePrefix)
{
    bson_iter_t fields, error;
    if (!bson_iter_init(&fields, reply.raw()) || !bson_iter_find_descendant(&fields, "writeErrors.0.errmsg", &error))
        return;
    const qint64 done = MongoBSONValue::ofField(reply, "n").databaseValue.description().toLongLong();
    throw DatabaseError::queryFailed(failurePrefix + MongoBSONValue::read(error).string().value_or(""))
        .after(done > 0 ? "Carried out for " + counted(done, "document") + " only." : "");
}

MongoBSONDocument MongoSession::runCommand(const QString &database, const QString &commandJSON)
{
    constexpr const char *failure = "runCommand: ";
    const MongoBSONDocument command = MongoBSONDocument::fromJSON(commandJSON, "Invalid command JSON: ");
    const MongoBSONDocument reply = runCommand(database, command, failure);
    throwIfRefused(reply, failure);
    return reply;
}

MongoBSONDocument MongoSession::runCommand(const QString &database, const MongoBSONDocument &command,
                                           const char *failurePrefix)
{
    bson_t reply;
    bson_error_t error;
    const bool succeeded
        = mongoc_client_command_with_opts(m_client.raw(), checkedDatabaseName(database), command.raw(), nullptr,
                                          sessionOptions(failurePrefix).get(), &reply, &error);
    MongoBSONDocument kept(bson_copy(&reply));
    bson_destroy(&reply);
    if (!succeeded)
        fail(failurePrefix, error);
    return kept;
}

MongoSession::DraftDocument MongoSession::sessionOptions(const char *failurePrefix)
{
    if (!std::exchange(m_hasBegun, true))
        begin(failurePrefix);
    EngineQueue::throwIfCancelled(m_stop);
    DraftDocument options;
    bson_error_t error;
    if (m_session && !mongoc_client_session_append(m_session.get(), options.get(), &error))
        fail(failurePrefix, error);
    return options;
}

void MongoSession::begin(const char *failurePrefix)
{
    const MongoHandle<mongoc_session_opt_t, mongoc_session_opts_destroy> settings(mongoc_session_opts_new());
    mongoc_session_opts_set_causal_consistency(settings.get(), false);
    bson_error_t error;
    m_session.reset(mongoc_client_start_session(m_client.raw(), settings.get(), &error));
    if (m_session) {
        const MongoBSONDocument id(bson_copy(mongoc_client_session_get_lsid(m_session.get())));
        m_killOnStop.emplace(m_stop, [target = m_client.target(), id] { MongoClient(target).killSession(id.raw()); });
    } else if (error.code != MONGOC_ERROR_CLIENT_SESSION_FAILURE) {
        fail(failurePrefix, error);
    }
}

MongoHandle<mongoc_collection_t, mongoc_collection_destroy> MongoSession::openCollection(const QString &database,
                                                                                         const QString &collection)
{
    return { mongoc_client_get_collection(m_client.raw(), checkedDatabaseName(database),
                                          checkedName("collection", collection)),
             {} };
}

MongoDocuments MongoSession::drainCursor(mongoc_cursor_t *owned, const char *failurePrefix)
{
    const MongoHandle<mongoc_cursor_t, mongoc_cursor_destroy> cursor(owned);
    MongoDocuments documents;
    MemoryGuard memoryGuard;
    for (const bson_t *document = nullptr; mongoc_cursor_next(cursor.get(), &document);) {
        EngineQueue::throwIfCancelled(m_stop);
        memoryGuard.grow(sizeof(bson_t) + document->len, documents.size());
        documents.emplaceBack(bson_copy(document));
    }
    if (bson_error_t error; mongoc_cursor_error(cursor.get(), &error))
        fail(failurePrefix, error);
    return documents;
}

void MongoSession::fail(const char *prefix, const bson_error_t &error) const
{
    if (m_stop.stop_requested() && error.domain == MONGOC_ERROR_STREAM)
        throw DatabaseError::cancelUnconfirmed(false);
    if (m_mayChangeData && error.domain == MONGOC_ERROR_STREAM)
        throw DatabaseError::outcomeUnknown();
    if (m_stop.stop_requested() && m_mayChangeData)
        throw afterSavingPart(DatabaseError::queryCancelled());
    EngineQueue::throwIfCancelled(m_stop);
    const bool isRefusal = error.domain == MONGOC_ERROR_QUERY || error.domain == MONGOC_ERROR_SERVER;
    throw DatabaseError::queryFailed(QString(prefix) + error.message, isRefusal ? QString::number(error.code) : "");
}
