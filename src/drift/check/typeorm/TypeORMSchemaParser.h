#pragma once

#include "drift/check/ORMSchemaParser.h"

/// Reads the classes that are decorated with `@Entity`. The configured path is that of the data source.
class TypeORMSchemaParser final : public SourceSchemaParser {
public:
    TypeORMSchemaParser()
        : SourceSchemaParser(
              { "TypeORM",
                { "{runner} typeorm migration:generate",
                  "This writes a migration into your project. Your database changes when you run that." },
                { "{runner} typeorm schema:log", {}, true } })
    {
    }

private:
    ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const override;
};
