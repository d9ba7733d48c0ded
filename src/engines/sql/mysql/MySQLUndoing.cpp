/*
 * Builds queries that ask the server whether a ROLLBACK would undo everything a list of statements
 * does, and reads their answers. A statement gives a query about the one table it names; the
 * answer 1 means that the table's engine has transactions, that no trigger hangs on it, and that
 * the account would see one if it did. Anything else counts as unsure.
 */
#include "engines/sql/mysql/MySQLUndoing.h"

#include "model/editing/SQLMutationBuilder.h"
#include "model/sql/SQLNames.h"

#include <QRegularExpression>

// Tables of engines such as MyISAM keep what was written to them, and a trigger can write to one. The server hides the
// triggers from those who may not make any.
static constexpr auto query = R"(SELECT COUNT(*)
FROM information_schema.TABLES JOIN information_schema.ENGINES USING (ENGINE)
WHERE TABLE_SCHEMA = %1 AND TABLE_NAME = %2 AND TRANSACTIONS = 'YES'
  AND NOT EXISTS (SELECT 1 FROM information_schema.TRIGGERS
                  WHERE EVENT_OBJECT_SCHEMA = %1 AND EVENT_OBJECT_TABLE = %2)
  AND 'TRIGGER' IN (
      SELECT PRIVILEGE_TYPE FROM information_schema.USER_PRIVILEGES WHERE GRANTEE = %3
      UNION SELECT PRIVILEGE_TYPE FROM information_schema.SCHEMA_PRIVILEGES
          WHERE GRANTEE = %3 AND %1 LIKE TABLE_SCHEMA
      UNION SELECT PRIVILEGE_TYPE FROM information_schema.TABLE_PRIVILEGES
          WHERE GRANTEE = %3 AND TABLE_SCHEMA = %1 AND TABLE_NAME = %2))";
// Puts the account into the form of the GRANTEE column: app@localhost becomes 'app'@'localhost',
// quotes included.
static constexpr auto grantee = "CONCAT('''', REPLACE(CURRENT_USER(), '@', '''@'''), '''')";

namespace MySQLUndoing {

QStringList queries(const QList<TransactionStatement> &statements)
{
    // Matches only a change whose table is written with its schema, both in backticks; a doubled
    // backtick belongs to the name.
    static const QRegularExpression change("^(?:INSERT INTO|UPDATE|DELETE FROM) (`(?:[^`]|``)+`)\\.(`(?:[^`]|``)+`) ");
    const auto literal = [](QStringView name) {
        return SQLMutationBuilder(DatabaseType::mysql).literal(DatabaseValue::text(withoutQuotes(name)));
    };
    QStringList queries;
    for (const TransactionStatement &statement : statements) {
        const auto names = change.match(statement.sql);
        // The three-argument arg() replaces all places in one pass, so a "%1" inside a table's
        // name stays as it is. A statement of another form gets "SELECT 0", which isSure() takes
        // for a no.
        const QString text = names.hasMatch()
            ? QString(query).arg(literal(names.capturedView(1)), literal(names.capturedView(2)), grantee)
            : "SELECT 0";
        // Many changes to one table need only one query.
        if (!queries.contains(text))
            queries << text;
    }
    return queries;
}

bool isSure(const QueryResult &answer) { return answer.value(0, 0).description() == "1"; }

}
