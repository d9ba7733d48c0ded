#include "snapshot/copy/provisioning/clone/SchemaDump.h"

namespace {

const QString supabaseSchemas = QStringLiteral(
    "information_schema|pg_*|_analytics|_realtime|_supavisor|auth|extensions|pgbouncer|realtime|storage|"
    "supabase_functions|supabase_migrations|cron|dbdev|graphql|graphql_public|net|pgmq|pgsodium|pgsodium_masks|pgtle|"
    "repack|tiger|tiger_data|timescaledb_*|_timescaledb_*|topology|vault");

/// A subscription would bring its password along, and keep the database from ever being dropped.
QStringList commonArguments() { return { "--schema-only", "--no-tablespaces", "--no-subscriptions" }; }

/// Servers before 17 do not know it.
constexpr auto dropTransactionTimeout = "1,/^SET row_security /{/^SET transaction_timeout = 0;$/d}";

/// With its login the copy could read and write the server that the source links to. `pg_dump` cannot leave it out, so
/// lines are gathered from its heading to the first ";" outside quotes.
constexpr auto dropUserMapping = R"re(/^-- Name: .*; Type: USER MAPPING; /{
n;n;:mapping
N;/^([^'"]|'[^']*'|"[^"]*")*;$/!bmapping
d})re";

}

SchemaDump SchemaDump::plain()
{
    return { commonArguments() << "--no-publications" << "--no-owner" << "--no-privileges" << "--format=plain",
             { dropTransactionTimeout, dropUserMapping,
               // The PostGIS image has schemas already. Found by its heading, so that no function's text is changed.
               "/^-- Name: .*; Type: SCHEMA; /{n;n;n;s/^CREATE SCHEMA /&IF NOT EXISTS /}" } };
}

SchemaDump SchemaDump::ofSupabase(const std::optional<QString> &schema)
{
    QStringList arguments = commonArguments() << "--quote-all-identifiers" << "--role" << "postgres";
    if (schema)
        arguments << "--schema" << *schema;
    else
        arguments << "--exclude-schema" << supabaseSchemas;
    return { arguments,
             {
                 dropTransactionTimeout,
                 dropUserMapping,
                 // What the image may have already.
                 R"(s/^CREATE (SCHEMA|TABLE|SEQUENCE) "/CREATE \1 IF NOT EXISTS "/)",
                 R"(s/^CREATE (VIEW|FUNCTION|TRIGGER) "/CREATE OR REPLACE \1 "/)",
                 R"re(s/^(CREATE EXTENSION IF NOT EXISTS "(pg_tle|pgsodium|pgmq)").+/\1;/)re",
                 // Only a superuser could hand an object to a role of the project's before that has its grants.
                 R"re(/^ALTER .+ OWNER TO ".+";$/{/ OWNER TO "(postgres|supabase_.+|pg_.+)";$/!d})re",
                 // What is the platform's, and only its superuser may touch.
                 R"(/^CREATE PUBLICATION "supabase_realtime/d)",
                 R"(/^ALTER PUBLICATION "supabase_realtime_/d)",
                 R"(/^((CREATE|ALTER) EVENT TRIGGER| {9}WHEN TAG IN| {3}EXECUTE FUNCTION) /d)",
                 R"(/^ALTER FOREIGN DATA WRAPPER .+ OWNER TO /d)",
                 R"(/^ALTER DEFAULT PRIVILEGES FOR ROLE "supabase_admin"/d)",
                 R"(/^GRANT ALL ON FOREIGN DATA WRAPPER .+ TO "postgres" WITH GRANT OPTION/d)",
                 QString(R"re(/^(GRANT|REVOKE) .+ ON .+ "(%1)"/d)re").arg(supabaseSchemas),
                 R"(/^COMMENT ON EXTENSION ./d)",
                 R"(/^CREATE POLICY "cron_job_/d)",
                 R"(/^ALTER TABLE "cron"/d)",
                 "/^--/d",
             } };
}

void SchemaDump::leaveOutEventTriggers()
{
    // With their modes and comments: all up to the next heading.
    expressions << R"re(/^-- Name: (.*; Type: EVENT TRIGGER|EVENT TRIGGER .*; Type: COMMENT); /{
n;n;:event
N;/\n--$/!bevent
s/.*\n//})re";
}

SnapshotProcessSpec SchemaDump::filter(bool psqlKnowsRestrict) const
{
    SnapshotProcessSpec sed { "/usr/bin/sed", { "-E" }, { { "LC_ALL", "C" } } };
    if (!psqlKnowsRestrict)
        sed.arguments << "-e" << R"(/^\\(un)?restrict [[:alnum:]]+$/d)";
    for (const QString &expression : expressions)
        sed.arguments << "-e" << expression;
    return sed;
}

QString SchemaDump::prerequisitesQuery() const
{
    // The login becomes a member, or it could not set a role's default privileges.
    const QString roles = R"(
        SELECT pg_catalog.format(
            E'SELECT %L WHERE NOT EXISTS (SELECT FROM pg_catalog.pg_roles WHERE rolname = %L) \\gexec',
            pg_catalog.format('CREATE ROLE %I NOLOGIN ROLE CURRENT_USER', rolname), rolname)
        FROM pg_catalog.pg_roles
        WHERE oid IN (SELECT pg_catalog.unnest(polroles) FROM pg_catalog.pg_policy))";
    if (!arguments.contains("--no-privileges"))
        return roles + R"( OR oid IN (SELECT refobjid FROM pg_catalog.pg_shdepend
                                      JOIN pg_catalog.pg_database d ON d.oid = dbid
                                      WHERE datname = pg_catalog.current_database()))";
    // The small images know no locale of the system's, but all of ICU's.
    return roles + R"(
        UNION ALL
        SELECT pg_catalog.format(
            E'SELECT %L WHERE NOT EXISTS (SELECT FROM pg_catalog.pg_collation WHERE collname = %L) \\gexec',
            pg_catalog.format('CREATE COLLATION pg_catalog.%I (%s)', collname,
                CASE WHEN collname ~ '^(C|POSIX)\M' THEN 'LOCALE = "C"'
                     ELSE pg_catalog.format('PROVIDER = icu, LOCALE = %L',
                                            pg_catalog.translate(substring(collname FROM '^[^.@]+'), '_', '-')) END),
            collname)
        FROM pg_catalog.pg_collation
        WHERE collprovider = 'c' AND collnamespace = 'pg_catalog'::regnamespace
          AND oid IN (SELECT refobjid FROM pg_catalog.pg_depend
                      WHERE refclassid = 'pg_catalog.pg_collation'::regclass))";
}
