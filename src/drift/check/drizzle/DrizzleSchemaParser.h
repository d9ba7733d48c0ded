#pragma once

#include "drift/check/ORMSchemaParser.h"

/// Reads no TypeScript schema itself, but the DDL that the project's own drizzle-kit makes of it. The configured path
/// is that of drizzle.config.*, or of the schema file.
class DrizzleSchemaParser final : public ORMSchemaParser {
public:
    DrizzleSchemaParser()
        : ORMSchemaParser(
              { "Drizzle", { "{runner} drizzle-kit generate", {}, true }, { "{runner} drizzle-kit pull", {}, true } })
    {
    }

    QCoro::Task<ORMSchemaInfo> parse(ORMProject project, std::stop_token stop = {}) const override;
};
