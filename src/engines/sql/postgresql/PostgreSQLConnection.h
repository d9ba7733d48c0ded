#pragma once

#include "engines/sql/Leaving.h"
#include "engines/sql/postgresql/PostgreSQLCanceller.h"
#include "engines/sql/postgresql/PostgreSQLLogin.h"
#include "engines/sql/postgresql/PostgreSQLTypes.h"
#include "model/engine/DatabaseError.h"
#include "model/result/QueryResult.h"

#include <functional>
#include <map>
#include <stop_token>

/// An open connection. Its calls block, belong on the engine's queue and throw DatabaseError; a stop cancels the
/// statement on the server.
class PostgreSQLConnection {
public:
    using Decoding = PostgreSQLTypes::Decoding;

    struct Reply {
        QueryResult result;
        /// What the server says it did: "UPDATE 3", "ROLLBACK".
        QString commandTag;
        qint64 affectedRowCount = 0;
        /// Also true for a query that found none.
        bool isQuery = false;
    };

    explicit PostgreSQLConnection(PostgreSQLHandle handle)
        : m_handle(std::move(handle)),
          m_canceller(m_handle.get()) { }

    /// Any number of statements; the reply is that to the last one.
    Reply runScript(const QString &sql, const std::stop_token &stop);
    /// One statement: the server refuses a text that holds a second. The parameters are its $1, $2 and so on.
    Reply runStatement(const QString &sql, const std::stop_token &stop, const QStringList &parameters = {},
                       Decoding decoding = Decoding::forDisplay);
    /// For clean-up: it cannot be stopped, and a failure is only logged.
    void runQuietly(const QString &sql) noexcept;

    /// A failed one counts too.
    bool isInTransaction() const;
    bool isInFailedTransaction() const;
    /// Negative once the library has given the connection up.
    int socket() const { return PQsocket(m_handle.get()); }
    int processNumber() const { return PQbackendPID(m_handle.get()); }
    bool hasTLS() const { return PQsslInUse(m_handle.get()); }
    /// Gives all of PostGIS's types, to be read in a pipeline before the values that may be of them.
    static constexpr auto geometriesQuery = "SELECT oid, typname FROM pg_catalog.pg_type "
                                            "WHERE typname IN ('geometry', 'geography') AND typtype = 'b'";
    void noteGeometries(const QueryResult &types);
    /// The server has carried out a SET, or what may be one.
    bool mayHaveNewSettings = false;
    /// Of its engine, which outlives it.
    const Leaving *leaving = nullptr;

private:
    friend class PostgreSQLPipeline;
    using Result = std::unique_ptr<PGresult, decltype(&PQclear)>;

    Reply exchange(const std::function<void()> &send, const QString &sql, const std::stop_token &stop,
                   Decoding decoding);
    void sendStatement(const QString &sql, const QStringList &parameters);
    void sendToParse(const QString &sql);
    Result nextResult();
    Reply receive(const QString &sql, Decoding decoding);
    /// Null for other types. Asks the server, once for each type. In a pipeline `noteGeometries` has to come before.
    const ColumnFormat *geometryFormat(Oid type);
    /// Older dumps begin by choosing another encoding, but our texts stay UTF-8. Needed before every exchange, since a
    /// rollback can bring the other back.
    void returnToUTF8();
    /// Empty while it is UTF-8.
    QByteArray foreignEncoding() const;
    /// Takes whatever the server still has to say, so that the connection is ready for the next statement.
    void discardResults();
    DatabaseError failure(const PGresult *result) const;

    PostgreSQLHandle m_handle;
    PostgreSQLCanceller m_canceller;
    std::map<Oid, const ColumnFormat *> m_geometryFormats;
};
