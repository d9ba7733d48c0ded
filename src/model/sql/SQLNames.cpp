/*
 * Decides whether a name can stand in SQL without quotes, and takes quotes off again. Each dialect
 * has a check that combines a pattern for the characters with a test for reserved words; what
 * fails it goes to SQLMutationBuilder for quoting. quotedWhereNeeded quotes every MySQL name,
 * while typedName leaves plain ones bare there and gives the same as quotedWhereNeeded for the
 * other dialects.
 */
#include "model/sql/SQLNames.h"

#include "model/editing/SQLMutationBuilder.h"
#include "model/sqlite/SQLiteStatement.h"

#include <QRegularExpression>
#include <QSet>

namespace {

bool isPlainForPostgreSQL(const QString &name)
{
    // Capitals are not plain, because PostgreSQL folds bare names to lower case: Users without
    // quotes would mean users. \z is used since "$" would also match before a line break at the
    // end of the name.
    static const QRegularExpression plain(R"(\A[a-z_][a-z0-9_]*\z)");
    // The pieces are joined before the split, so each line but the last must end in a blank, or
    // two words would merge into one that matches nothing.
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
    // The pattern lets only lower case through, so the comparison with the lower-case list needs
    // no folding.
    return plain.match(name).hasMatch() && !reserved.contains(name);
}

/// Of all versions of MySQL and MariaDB.
bool isPlainForMySQL(const QString &name)
{
    // Capitals are plain here, as MySQL does not fold a bare name. A "$" is not in the pattern, so
    // names with one get quotes.
    static const QRegularExpression plain(R"(\A[A-Za-z_][A-Za-z0-9_]*\z)");
    static const QStringList words
        = QString(
              "accessible add all alter analyze and as asc asensitive before between bigint binary blob both by "
              "call cascade case change char character check collate column condition constraint continue convert "
              "create cross cube cume_dist current_date current_role current_time current_timestamp current_user "
              "cursor database databases day_hour day_microsecond day_minute day_second dec decimal declare default "
              "delayed delete delete_domain_id dense_rank desc describe deterministic distinct distinctrow div "
              "do_domain_ids double drop dual each else elseif empty enclosed escaped except exists exit explain "
              "external false fetch first_value float float4 float8 for force foreign from fulltext function "
              "generated get grant group grouping groups having high_priority hour_microsecond hour_minute "
              "hour_second if ignore ignore_domain_ids in index infile inner inout insensitive insert int int1 int2 "
              "int3 int4 int8 integer intersect interval into io_after_gtids io_before_gtids is iterate join "
              "json_table key keys kill lag last_value lateral lead leading leave left library like limit linear "
              "lines load localtime localtimestamp lock long longblob longtext loop low_priority manual master_bind "
              "master_demote_to_replica master_demote_to_slave master_ssl_verify_server_cert match maxvalue "
              "mediumblob mediumint mediumtext middleint minute_microsecond minute_second mod modifies natural "
              "no_write_to_binlog not nth_value ntile null numeric of offset on optimize optimizer_costs option "
              "optionally or order out outer outfile over page_checksum parallel parse_vcol_expr partition "
              "percent_rank portion precision primary procedure purge qualify range rank read read_write reads real "
              "recursive ref_system_id references regexp release rename repeat replace require resignal restrict "
              "return returning revoke right rlike row row_number rows schema schemas second_microsecond select "
              "sensitive separator set show signal smallint spatial specific sql sql_big_result sql_buffer_result "
              "sql_cache sql_calc_found_rows sql_no_cache sql_small_result sqlexception sqlstate sqlwarning ssl "
              "starting stats_auto_recalc stats_persistent stats_sample_pages stored straight_join system table "
              "tablesample terminated then tinyblob tinyint tinytext to trailing trigger true undo union unique "
              "unlock unsigned update usage use using utc_date utc_time utc_timestamp values varbinary varchar "
              "varcharacter varying vector virtual when where while window with write xor year_month zerofill")
              .split(' ');
    static const QSet<QString> reserved(words.begin(), words.end());
    // The list is in lower case and keywords count in any letter case, so Order is looked up as
    // order and found to be reserved.
    return plain.match(name).hasMatch() && !reserved.contains(name.toLower());
}

bool isPlainForSQLite(const QString &name)
{
    static const QRegularExpression plain(R"(\A[A-Za-z_][A-Za-z0-9_]*\z)");
    // The pattern goes first: it lets only ASCII through, so the Latin-1 text has one byte per
    // character and name.size() is its length in bytes. The list of keywords is that of the SQLite
    // library in use.
    return plain.match(name).hasMatch() && !sqlite3_keyword_check(name.toLatin1(), int(name.size()));
}

}

QString quotedWhereNeeded(const QString &name, DatabaseType type)
{
    // MySQL has no branch here, so isPlain is false for all its names.
    const bool isPlain = (type == DatabaseType::postgresql && isPlainForPostgreSQL(name))
        || (type == DatabaseType::sqlite && isPlainForSQLite(name));
    return isPlain ? name : SQLMutationBuilder(type).quoteIdentifier(name);
}

QString typedName(const QString &name, DatabaseType type)
{
    // A MySQL name that is not plain, such as order, goes on to quotedWhereNeeded and comes back
    // quoted.
    return type == DatabaseType::mysql && isPlainForMySQL(name) ? name : quotedWhereNeeded(name, type);
}

QString withoutQuotes(QStringView quoted)
{
    // The text must not be empty and must have its quotes on both ends, since the first and last
    // characters are cut off unchecked. The first one tells which doubled quote to reduce: "a""b"
    // gives a"b.
    const QChar quote = quoted.front();
    return quoted.mid(1, quoted.size() - 2).toString().replace(QString(2, quote), quote);
}
