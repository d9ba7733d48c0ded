/*
 * Controls a MongoDB server that runs in another process, shared or its own. Nearly every method
 * becomes an order: one line of JSON to the control port of that process and one line back, over a
 * new connection each time. The constructor's "open" order yields the port that clients use, and
 * later orders carry that port to say which server they mean. Canned replies travel as BSON, and
 * recorded commands come back as BSON and are turned into JSON here.
 */
#include "support/MongoServer.h"

#include <QTcpSocket>
#include <bson/bson.h>
#include <csignal>

QByteArray MongoServer::toBSON(const QString &json)
{
    bson_t document;
    bson_error_t error;
    if (!bson_init_from_json(&document, json.toUtf8(), -1, &error))
        throw Error(error.message);
    // The bytes are copied, because `bson_destroy` frees the document's own.
    const QByteArray bytes(reinterpret_cast<const char *>(bson_get_data(&document)), document.len);
    bson_destroy(&document);
    return bytes;
}

namespace {

Json fromBSON(const QByteArray &bytes)
{
    bson_t document;
    // The document only borrows `bytes`, so it needs no `bson_destroy`, but `bytes` must outlive
    // it.
    if (!bson_init_static(&document, reinterpret_cast<const uint8_t *>(bytes.constData()), bytes.size()))
        throw Error("Invalid BSON");
    const std::unique_ptr<char, decltype(&bson_free)> json(bson_as_relaxed_extended_json(&document, nullptr),
                                                           bson_free);
    return parseJson(json.get());
}

}

MongoServer::MongoServer(Options options)
    : m_hasOwnProcess(options.hasOwnProcess),
      m_process(m_hasOwnProcess ? TestRun::startServer("mongodb") : TestRun::sharedServer("mongodb"))
{
    Json details { { "password", options.password }, { "hasSessions", options.hasSessions } };
    if (options.certificate) {
        details["certificate"] = Certificates::certificate(*options.certificate);
        details["key"] = Certificates::key(*options.certificate);
    }
    // `m_port` is still 0 in this one order. It has to be set before `m_database` is filled, which
    // takes the port from it.
    m_port = order("open", details);
    m_database = { { .name = "MongoDB",
                     .type = DatabaseType::mongodb,
                     .host = "127.0.0.1",
                     .port = m_port,
                     .user = options.password.isEmpty() ? "" : "tester",
                     .database = databaseName },
                   options.password };
}

MongoServer::~MongoServer()
{
    // SIGKILL also ends a process that `freeze` has stopped, which could not answer a "close". A
    // shared process must live on for other tests, so there only this server is closed.
    if (m_hasOwnProcess)
        kill(pid_t(m_process.processGroup), SIGKILL);
    else
        order("close");
}

void MongoServer::insert(const QString &collection, const QString &documents, const QString &database)
{
    order("insert", { { "database", database }, { "collection", collection }, { "documents", documents } });
}

void MongoServer::insertOrders(const QString &collection, int count)
{
    Json orders = Json::array();
    for (int number = 1; number <= count; ++number) {
        // Order 3 has the total 30, the status "paid" and "Town 3"; order 4 has 40, "open" and
        // "Town 4".
        orders.push_back({ { "_id", number },
                           { "total", 10 * number },
                           { "status", number % 2 ? "paid" : "open" },
                           { "customer", { { "town", QString("Town %1").arg(number) } } } });
    }
    insert(collection, jsonBytes(orders));
}

void MongoServer::createDatabase(const QString &database) { order("createDatabase", { { "database", database } }); }

void MongoServer::createView(const QString &name, const QString &source)
{
    order("createView", { { "database", databaseName }, { "name", name }, { "source", source } });
}

void MongoServer::setReply(const QString &command, const QString &reply)
{
    // Empty bytes take the canned reply away. They are made here because an empty text is no JSON,
    // and `toBSON` would throw.
    setReplyBytes(command, reply.isEmpty() ? QByteArray() : toBSON(reply));
}

void MongoServer::setReplyBytes(const QString &command, const QByteArray &reply)
{
    order("setReply", { { "name", command }, { "reply", reply } });
}

void MongoServer::setDocumentsReply(const QString &command, const QString &documents)
{
    // The cursor id 0 tells the client that nothing is left to fetch, so all documents must be in
    // this first batch.
    setReply(command,
             R"({"ok": 1, "cursor": {"id": {"$numberLong": "0"}, "ns": "shop.canned", "firstBatch": )" + documents
                 + "}}");
}

void MongoServer::setFailureReply(const QString &command, const QString &message)
{
    setReply(command, jsonBytes({ { "ok", 0 }, { "code", 2 }, { "errmsg", message } }));
}

void MongoServer::explainAsCollectionScan()
{
    setReply("explain", R"({"ok": 1, "queryPlanner": {"winningPlan": {"stage": "COLLSCAN"}}})");
}

void MongoServer::holdBack(const QString &command) { order("holdBack", { { "name", command } }); }

int MongoServer::heldCount() const { return order("heldCount"); }

void MongoServer::release() { order("release"); }

QList<Json> MongoServer::commands(const QString &command) const
{
    QList<Json> commands;
    for (const Json &body : order("commands", { { "name", command } }))
        commands.emplaceBack(fromBSON(body.get<QByteArray>())).erase("lsid");
    return commands;
}

int MongoServer::connectionCount() const { return order("connectionCount"); }

void MongoServer::freeze()
{
    if (!m_hasOwnProcess)
        throw Error("Only a server with a process of its own can be frozen");
    // Stops the whole process, control port included, so an order sent after this gets no answer
    // and throws when its wait runs out.
    kill(pid_t(m_process.processGroup), SIGSTOP);
}

Json MongoServer::order(const char *action, Json details) const
{
    details["do"] = action;
    details["port"] = m_port;
    QTcpSocket socket;
    socket.connectToHost(QHostAddress::LocalHost, quint16(m_process.port));
    socket.write(jsonBytes(details) + '\n');
    // The answer may come in pieces, so this waits for a whole line. The limit of two minutes
    // holds for each wait, not for the sum. It blocks without running the event loop of the test.
    while (!socket.canReadLine()) {
        if (!socket.waitForReadyRead(120'000))
            throw Error("The MongoDB server did not answer: " + socket.errorString());
    }
    const Json answer = parseJson(socket.readLine());
    // A failure on the other side arrives as an "error" field and is thrown here, so callers see
    // only successful values.
    if (const auto error = optionalField<QString>(answer, "error"))
        throw Error(*error);
    return answer.at("value");
}
