#include "engines/sql/postgresql/PostgreSQLPlans.h"

#include <QRegularExpression>

using Stop = const std::stop_token &;

namespace {

/// The message quotes the line with the fault, which counts from the line of the EXPLAIN.
DatabaseError aboutExplained(const DatabaseError &error)
{
    static const QRegularExpression lineNumber(R"(\n\w+\s(\d+)\s?: )", QRegularExpression::UseUnicodePropertiesOption);
    QString detail = error.detail();
    if (const auto found = lineNumber.match(detail); found.hasMatch())
        detail.replace(found.capturedStart(1), found.capturedLength(1), QString::number(found.captured(1).toInt() - 1));
    return DatabaseError::queryFailed(detail, error.sqlState());
}

QString planQuery(const QString &sql, bool analyze)
{
    return (analyze ? "EXPLAIN (ANALYZE, FORMAT JSON, VERBOSE, BUFFERS)\n" : "EXPLAIN (FORMAT JSON, VERBOSE)\n") + sql;
}

QueryPlanResult receivePlan(PostgreSQLTransaction &transaction, Stop stop)
{
    const auto rows = [&] {
        try {
            return transaction.receive(stop).result.rows;
        } catch (const DatabaseError &error) {
            if (error.kind() == DatabaseError::Kind::queryFailed)
                throw aboutExplained(error);
            throw;
        }
    }();
    QueryPlanResult plan { .kind = QueryPlanResult::Kind::json };
    for (qsizetype row = 0; row < rows->count(); ++row)
        plan.content += fromUtf8(rows->bytes(row, 0));
    return plan;
}

}

namespace PostgreSQLPlans {

QueryPlanResult read(PostgreSQLTransaction &transaction, const QString &sql, bool analyze, Stop stop)
{
    transaction.send(planQuery(sql, analyze));
    transaction.sendEnd();
    return receivePlan(transaction, stop);
}

QueryPlanResult measure(PostgreSQLConnection &connection, const QString &sql, Stop stop, const QStringList &settings)
{
    PostgreSQLTransaction transaction(connection, PostgreSQLTransaction::Access::readWrite, stop, settings);
    transaction.send(planQuery(sql, true));
    const QueryPlanResult plan = receivePlan(transaction, stop);
    transaction.commit();
    return plan;
}

}
