#pragma once

#include "drift/check/ORMSchemaParser.h"

/// A Laravel project has no file with its schema: this replays its migrations in the order of their names.
class EloquentSchemaParser final : public SourceSchemaParser {
public:
    EloquentSchemaParser() : SourceSchemaParser({ "Eloquent", "php artisan migrate", "php artisan schema:dump" }) { }

private:
    ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const override;
};
