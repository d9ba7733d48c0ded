#pragma once

#include "drift/check/ORMSchemaParser.h"

/// Reads the schema dump of a Rails project, db/schema.rb, without running Ruby.
class RailsSchemaParser final : public SourceSchemaParser {
public:
    RailsSchemaParser() : SourceSchemaParser({ "Rails", "rails db:migrate", "rails db:schema:dump" }) { }

private:
    ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const override;
};
