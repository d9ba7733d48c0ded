#pragma once

#include "platform/json/Json.h"
#include "support/Certificates.h"
#include "support/TestDatabase.h"
#include "support/TestRun.h"

/// A server that speaks MongoDB's protocol, for one test: its port and its data are its own, and making one is cheap.
/// It finds, aggregates and counts for real, calls itself version 7.0.0, and explains only with a canned reply.
/// All documents are given as Extended JSON.
class MongoServer {
public:
    struct Options {
        /// Makes it speak TLS only.
        std::optional<Certificates::Kind> certificate;
        /// Makes `database()` log in as "tester". A wrong password is refused; a client without a user gets in.
        QString password;
        /// Servers that merely speak MongoDB's language may lack them.
        bool hasSessions = true;
        /// Needed for `freeze`; takes a second or so.
        bool hasOwnProcess = false;
    };

    /// The database that `database()` names and the other functions fill.
    static constexpr const char *databaseName = "shop";

    MongoServer() : MongoServer(Options {}) { }
    explicit MongoServer(Options options);
    ~MongoServer();
    MongoServer(const MongoServer &) = delete;
    MongoServer &operator=(const MongoServer &) = delete;

    int port() const { return m_port; }
    const TestDatabase &database() const { return m_database; }

    /// `documents` is an array; an empty one just creates the collection. A missing "_id" is added. Stored numbers
    /// lose their BSON type (1.0 comes back as an int32): where that matters, use `setDocumentsReply`.
    void insert(const QString &collection, const QString &documents, const QString &database = databaseName);
    /// Order N has the "_id" N, the "total" 10 × N, a "status" and a nested "customer" from "Town N".
    void insertOrders(const QString &collection, int count);
    void createDatabase(const QString &database);
    /// A view of all of `source`.
    void createView(const QString &name, const QString &source);

    /// From now on commands of this name ("explain", "buildInfo") get this very reply, which must hold "ok". An empty
    /// text ends that.
    void setReply(const QString &command, const QString &reply);
    /// The same for BSON, which need not be sound. That of "hello" goes to the next client too.
    void setReplyBytes(const QString &command, const QByteArray &reply);
    static QByteArray toBSON(const QString &json);
    /// A canned cursor with this array of documents.
    void setDocumentsReply(const QString &command, const QString &documents);
    void setFailureReply(const QString &command, const QString &message);
    /// The canned reply to "explain": one stage, "COLLSCAN".
    void explainAsCollectionScan();

    /// From now on commands of this name wait, until `release` or until their session is killed.
    void holdBack(const QString &command);
    /// How many wait now.
    int heldCount() const;
    void release();

    /// Those of this name that have arrived, in order, as relaxed Extended JSON with their keys as on the wire and
    /// without the driver's "lsid".
    QList<Json> commands(const QString &command) const;
    int connectionCount() const;

    /// Its ports stay open and nothing answers, these functions included, until it is destroyed.
    void freeze();

private:
    Json order(const char *action, Json details = Json::object()) const;

    bool m_hasOwnProcess;
    TestRun::Server m_process;
    int m_port = 0;
    TestDatabase m_database;
};
