#pragma once

#include "drift/check/ORMSchemaParser.h"

/// A Laravel project has no file with its schema: this replays its migrations in the order of their names.
class EloquentSchemaParser final : public SourceSchemaParser {
public:
    EloquentSchemaParser()
        : SourceSchemaParser({ "Eloquent",
                               { "php artisan migrate" },
                               { "php artisan schema:dump",
                                 "This leaves your database as it is. It saves the schema, with all that differs here, "
                                 "in the project and marks your migrations as run there: every new database is then "
                                 "made from that file, and no longer by them." } })
    {
    }

private:
    ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const override;
};
