#include "drift/check/ORMSchemaParserRegistry.h"

#include "drift/check/django/DjangoSchemaParser.h"
#include "drift/check/drizzle/DrizzleSchemaParser.h"
#include "drift/check/eloquent/EloquentSchemaParser.h"
#include "drift/check/prisma/PrismaSchemaParser.h"
#include "drift/check/rails/RailsSchemaParser.h"
#include "drift/check/typeorm/TypeORMSchemaParser.h"

#include <QHash>

namespace {

template <typename Parser> const ORMSchemaParser *shared()
{
    static const Parser parser;
    return &parser;
}

}

const ORMSchemaParser *ORMSchemaParserRegistry::parser(const QString &ormName)
{
    static const QList<const ORMSchemaParser *> parsers {
        shared<DjangoSchemaParser>(),  shared<RailsSchemaParser>(),  shared<EloquentSchemaParser>(),
        shared<TypeORMSchemaParser>(), shared<PrismaSchemaParser>(), shared<DrizzleSchemaParser>(),
    };
    const auto found = std::ranges::find(parsers, ormName, &ORMSchemaParser::ormName);
    return found == parsers.end() ? nullptr : *found;
}

QSet<QString> ORMSchemaParserRegistry::internalTables(const QString &ormName)
{
    static const QHash<QString, QSet<QString>> tables {
        { "Prisma", { "_prisma_migrations" } },
        { "Django",
          { "django_migrations", "django_content_type", "django_admin_log", "django_session", "auth_permission",
            "auth_group", "auth_group_permissions" } },
        { "Rails", { "schema_migrations", "ar_internal_metadata" } },
        { "TypeORM", { "typeorm_metadata", "migrations" } },
        { "Drizzle", { "__drizzle_migrations" } },
        { "Eloquent",
          { "migrations", "password_reset_tokens", "password_resets", "failed_jobs", "personal_access_tokens", "jobs",
            "job_batches", "cache", "cache_locks", "sessions" } },
    };
    return tables.value(ormName);
}
