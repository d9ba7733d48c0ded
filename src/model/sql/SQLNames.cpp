#include "model/sql/SQLNames.h"

#include "model/editing/SQLMutationBuilder.h"
#include "model/sqlite/SQLiteStatement.h"

#include <QRegularExpression>

namespace {

bool isPlainForPostgreSQL(const QString &name)
{
    static const QRegularExpression plain(R"(\A[a-z_][a-z0-9_]*\z)");
    static const QStringList reserved
        = QString("all analyse analyze and any array as asc asymmetric authorization binary both case cast check "
                  "collate collation column concurrently constraint create cross current_catalog current_date "
                  "current_role current_schema current_time current_timestamp current_user default deferrable desc "
                  "distinct do else end except false fetch for foreign freeze from full grant group having "
                  "ilike in initially inner intersect into is isnull join lateral leading left like limit localtime "
                  "localtimestamp natural not notnull null offset on only or order outer overlaps placing primary "
                  "references returning right select session_user similar some symmetric system_user table "
                  "tablesample then to trailing true union unique user using variadic verbose when where window with")
              .split(' ');
    return plain.match(name).hasMatch() && !reserved.contains(name);
}

bool isPlainForSQLite(const QString &name)
{
    static const QRegularExpression plain(R"(\A[A-Za-z_][A-Za-z0-9_]*\z)");
    return plain.match(name).hasMatch() && !sqlite3_keyword_check(name.toLatin1(), int(name.size()));
}

}

QString quotedWhereNeeded(const QString &name, DatabaseType type)
{
    const bool isPlain = (type == DatabaseType::postgresql && isPlainForPostgreSQL(name))
        || (type == DatabaseType::sqlite && isPlainForSQLite(name));
    return isPlain ? name : SQLMutationBuilder(type).quoteIdentifier(name);
}

QString withoutQuotes(QStringView quoted)
{
    const QChar quote = quoted.front();
    return quoted.mid(1, quoted.size() - 2).toString().replace(QString(2, quote), quote);
}
