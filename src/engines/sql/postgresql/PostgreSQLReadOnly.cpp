#include "engines/sql/postgresql/PostgreSQLReadOnly.h"

#include "model/sql/SQLEffects.h"
#include "model/sql/SQLNames.h"

using Tokens = QList<SQLToken>;

namespace {

/// The server knows its extensions, which no list here could. Stable functions that give sets count too, because some
/// run a text as a query, in which any other could hide. $1 are names before a bracket, $2 names behind a dot:
/// `x.f` calls `f(x)`.
///
/// Functions are also volatile because their answer changes by itself. Those that only read are let through by name,
/// the server's own in families. What reads the server's files is none of them.
constexpr auto functionWithEffectsQuery = R"(SELECT p.proname
FROM pg_catalog.pg_proc p
JOIN pg_catalog.pg_language l ON l.oid = p.prolang
WHERE l.lanname IN ('c', 'internal')
  AND 'pg_catalog.internal'::pg_catalog.regtype <> ALL (p.proargtypes)
  AND (p.provolatile = 'v' OR (p.provolatile = 's' AND p.proretset AND l.lanname = 'c'))
  AND p.proname !~ (
    '^(random(_normal)?|normal_rand|gen_random_(uuid|bytes)|gen_salt|uuid_generate_v[a-z0-9]+|uuidv[47]'
    '|pgp_(sym|pub)_encrypt(_bytea)?|clock_timestamp|timeofday|current_query|currval|lastval|lo_get|txid_status'
    '|time_bucket_gapfill|locf|interpolate|pgrowlocks|pgstat[a-z_]+|pg_sleep|pg_[a-z_]+_size|pg_relpages|pg_freespace'
    '|pg_(safe_snapshot_)?blocking_pids|pg_(database_)?collation_actual_version|pg_visibility(_map(_summary)?)?'
    '|pg_buffercache_(pages|summary|usage_counts)|pg_stat_statements(_info)?)$')
  AND (l.lanname = 'c' OR p.proname !~ (
    '^pg_((control|current|get|is|last|partition|show|stat_get|xact)_[a-z_]+|ls_[a-z_]+dir|hba_file_rules'
    '|ident_file_mappings|jit_available|lock_status|notification_queue_usage|prepared_xact'
    '|replication_origin_(session_)?(progress|is_setup)|sequence_last_value|stat_have_stats)$'))
  AND (p.proname = ANY ($1) OR (p.proname = ANY ($2) AND 1 BETWEEN p.pronargs - p.pronargdefaults AND p.pronargs))
LIMIT 1)";

DatabaseError refusal(const QString &what)
{
    return DatabaseError::refusedAsReadOnly(what + " cannot run in a read-only transaction.");
}

/// As the server folds it. Empty for a token that is no name.
QString nameOf(const SQLToken &token)
{
    if (token.kind == SQLToken::Kind::word)
        return QString::fromUtf8(token.text.toUtf8().toLower());
    if (token.kind == SQLToken::Kind::quotedName && token.isTerminated)
        return withoutQuotes(token.text);
    return {};
}

QString arrayOf(const QStringList &names)
{
    QStringList elements;
    for (QString name : names)
        elements << '"' + name.replace('\\', "\\\\").replace('"', "\\\"") + '"';
    return '{' + elements.join(',') + '}';
}

/// COMMIT would end the transaction, and the user's around it; COPY and DO can write files and start programs. Changes
/// of rows pass, to be planned or for the server to refuse in its own words.
void requireQuery(const Tokens &code)
{
    const auto first = std::ranges::find_if(code, [](const SQLToken &token) { return !token.isSymbol('('); });
    if (first == code.end()
        || !first->isAnyWord(
            { u"SELECT", u"WITH", u"VALUES", u"TABLE", u"SHOW", u"EXPLAIN", u"INSERT", u"UPDATE", u"DELETE" }))
        throw DatabaseError::refusedAsReadOnly("Only a query can run in a read-only transaction.");

    // A rule makes this a call of set_config, which before version 16 can make the transaction writable.
    if (std::ranges::any_of(code, [](const SQLToken &token) { return token.isWord(u"UPDATE"); })
        && std::ranges::any_of(code, [](const SQLToken &token) { return nameOf(token) == "pg_settings"; }))
        throw refusal("An update of pg_settings");
}

void requireHarmlessFunctions(PostgreSQLTransaction &transaction, const Tokens &code, const std::stop_token &stop)
{
    QStringList beforeBracket, behindDot;
    for (qsizetype index = 0; index < code.size(); ++index) {
        const QString name = nameOf(code[index]);
        if (name.isEmpty())
            continue;
        // U&"…" can spell any name.
        if (code[index].kind == SQLToken::Kind::quotedName && code.value(index - 1).isSymbol('&')
            && code.value(index - 2).isWord(u"U"))
            throw DatabaseError::refusedAsReadOnly(
                "A name with Unicode escapes cannot stand in a read-only transaction.");
        if (code.value(index + 1).isSymbol('('))
            beforeBracket << name;
        else if (code.value(index - 1).isSymbol('.'))
            behindDot << name;
    }
    if (beforeBracket.isEmpty() && behindDot.isEmpty())
        return;
    transaction.send(functionWithEffectsQuery, { arrayOf(beforeBracket), arrayOf(behindDot) });
    const QueryResult found = transaction.receive(stop).result;
    if (found.rowCount > 0)
        throw refusal(fromUtf8(found.rows->bytes(0, 0)));
}

}

void requireBoundByReadOnly(PostgreSQLTransaction &transaction, const QString &sql, const std::stop_token &stop)
{
    Tokens code = SQLLexer::tokenize(sql, DatabaseType::postgresql);
    code.removeIf(std::mem_fn(&SQLToken::isComment));
    if (!effectsOf(code, DatabaseType::postgresql).isKnown) {
        // Most likely the command is misspelt, which the server tells.
        transaction.sendToParse(sql);
        transaction.receive(stop);
    }
    requireQuery(code);
    transaction.sendAside("SET LOCAL standard_conforming_strings = on");
    transaction.sendAside("SET LOCAL client_encoding = 'UTF8'");
    requireHarmlessFunctions(transaction, code, stop);
}
