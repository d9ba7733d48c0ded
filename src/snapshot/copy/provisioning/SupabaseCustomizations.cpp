#include "snapshot/copy/provisioning/SupabaseCustomizations.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/Await.h"

#include <map>

using namespace std::chrono_literals;

namespace {

// A trigger is the project's when none of the provider's roles owns its function.
constexpr auto customizationsQuery = R"(
SELECT 'trigger:auth.' || c.relname || ':' || t.tgname, pg_get_triggerdef(t.oid, true)
FROM pg_trigger t
JOIN pg_class c ON c.oid = t.tgrelid
JOIN pg_namespace n ON n.oid = c.relnamespace
JOIN pg_proc p ON p.oid = t.tgfoid
JOIN pg_roles owner_role ON owner_role.oid = p.proowner
WHERE NOT t.tgisinternal AND n.nspname = 'auth' AND owner_role.rolname NOT LIKE 'supabase_%'
UNION ALL
SELECT 'policy:auth.' || tablename || ':' || policyname,
       'CREATE POLICY ' || quote_ident(policyname) || ' ON auth.' || quote_ident(tablename)
           || ' AS ' || permissive || ' FOR ' || cmd
           || ' TO ' || coalesce((SELECT string_agg(quote_ident(role_name), ', ' ORDER BY role_name)
                                  FROM unnest(roles) AS role_name), 'PUBLIC')
           || coalesce(' USING (' || qual || ')', '') || coalesce(' WITH CHECK (' || with_check || ')', '')
FROM pg_policies
WHERE schemaname = 'auth')";

/// The statement that creates each object, by a key such as "trigger:auth.users:on_sign_up".
using Customizations = std::map<QString, QString>;

QCoro::Task<Customizations> fetchSupabaseCustomizations(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop)
{
    co_await asTask(engine->beginReadOnlySnapshot(5s, 2s, stop));
    const auto endTransaction = qScopeGuard([&engine] { engine->rollback(); });
    // The server leaves out the schemas that are on the search path, and the two sides' logins have different ones.
    co_await asTask(engine->executeCommand("SET LOCAL search_path = pg_catalog", stop));
    const QueryResult result = co_await asTask(engine->queryPreservingNumerics(customizationsQuery, stop));
    Customizations customizations;
    for (qsizetype row = 0; row < result.rows->count(); ++row)
        customizations[result.rows->value(row, 0).description()] = result.rows->value(row, 1).description();
    co_return customizations;
}

}

QCoro::Task<> restoreSupabaseCustomizations(std::shared_ptr<PostgreSQLEngine> source,
                                            std::shared_ptr<PostgreSQLEngine> destination, std::stop_token stop)
{
    const Customizations wanted = co_await fetchSupabaseCustomizations(source, stop);
    const Customizations present = co_await fetchSupabaseCustomizations(destination, stop);
    QList<TransactionStatement> missing;
    for (const auto &[key, definition] : wanted) {
        const auto local = present.find(key);
        if (local == present.end()) {
            missing.append({ .sql = definition });
        } else if (local->second.simplified() != definition.simplified()) {
            throw Error("Supabase provider object " + key
                        + " exists locally with a different definition. Brindle stopped rather than overwrite the "
                          "runtime baseline.");
        }
    }
    if (!missing.isEmpty())
        co_await asTask(destination->executeTransaction(missing, stop));
}
