#include "snapshot/copy/provisioning/SupabaseCustomizations.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/waiting/Await.h"

#include <map>

using namespace std::chrono_literals;

namespace {

// A trigger is the project's when none of the provider's roles owns its function.
constexpr auto customizationsQuery = R"(
SELECT 'trigger:auth.' || c.relname || ':' || t.tgname, pg_get_triggerdef(t.oid, true),
       'ALTER TABLE auth.' || quote_ident(c.relname)
           || CASE t.tgenabled WHEN 'D' THEN ' DISABLE' WHEN 'A' THEN ' ENABLE ALWAYS' WHEN 'R' THEN ' ENABLE REPLICA' END
           || ' TRIGGER ' || quote_ident(t.tgname)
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
           || coalesce(' USING (' || qual || ')', '') || coalesce(' WITH CHECK (' || with_check || ')', ''),
       NULL
FROM pg_policies
WHERE schemaname = 'auth')";

struct Customization {
    QString definition;
    /// The statement that gives a trigger its mode, unless it is simply enabled.
    std::optional<QString> modeChange;
};

/// By a key such as "trigger:auth.users:on_sign_up".
using Customizations = std::map<QString, Customization>;

QCoro::Task<Customizations> fetchSupabaseCustomizations(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop)
{
    co_await asTask(engine->beginReadOnlySnapshot(5s, 2s, stop));
    const auto endTransaction = qScopeGuard([&engine] { engine->rollback(); });
    // The server leaves out the schemas that are on the search path, and the two sides' logins have different ones.
    co_await asTask(engine->executeCommand("SET LOCAL search_path = pg_catalog", stop));
    const QueryResult result = co_await asTask(engine->queryPreservingNumerics(customizationsQuery, stop));
    Customizations customizations;
    for (qsizetype row = 0; row < result.rows->count(); ++row) {
        customizations[result.value(row, 0).description()]
            = { result.value(row, 1).description(), result.value(row, 2).nonNullDescription() };
    }
    co_return customizations;
}

}

QCoro::Task<> restoreSupabaseCustomizations(std::shared_ptr<PostgreSQLEngine> source,
                                            std::shared_ptr<PostgreSQLEngine> destination, std::stop_token stop)
{
    const Customizations wanted = co_await fetchSupabaseCustomizations(source, stop);
    const Customizations present = co_await fetchSupabaseCustomizations(destination, stop);
    QList<TransactionStatement> missing;
    for (const auto &[key, object] : wanted) {
        const auto local = present.find(key);
        if (local == present.end()) {
            missing.append({ .sql = object.definition });
            if (object.modeChange)
                missing.append({ .sql = *object.modeChange });
        } else if (local->second.definition.simplified() != object.definition.simplified()) {
            throw Error("Supabase provider object " + key
                        + " exists locally with a different definition. Brindle stopped rather than overwrite the "
                          "runtime baseline.");
        }
    }
    if (!missing.isEmpty())
        co_await asTask(destination->executeTransaction(missing, stop));
}
