#pragma once

#include "engines/sql/mysql/MySQLConnection.h"

/// Statements that go off before the answers to those in front of them have come, so that all take one round trip. The
/// server carries out each of them, also behind one that has failed: then a later one must do no harm.
///
/// A proxy that takes none ahead gets them one by one.
class MySQLPipeline {
public:
    MySQLPipeline(MySQLConnection &connection, const QStringList &statements);
    /// Waits for the statements that are under way; the rest is not sent.
    ~MySQLPipeline();
    Q_DISABLE_COPY_MOVE(MySQLPipeline)

    /// What `MySQLConnection::execute` would give or throw for the next statement.
    QueryResult next();

private:
    void sendAhead();
    QueryResult readAnswer();

    MySQLConnection &m_connection;
    QByteArrayList m_statements;
    qsizetype m_sentCount = 0;
    qsizetype m_answerCount = 0;
    qsizetype m_bytesUnderWay = 0;
};
