#pragma once

#include "drift/check/ORMSchemaParser.h"

/// Reads the models of a schema file without running Prisma. That is enough to tell agents how the project spells its
/// tables; whether there is drift only Prisma itself can say.
class PrismaSchemaParser final : public SourceSchemaParser {
public:
    PrismaSchemaParser();

private:
    ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const override;
};
