#pragma once

#include "drift/check/ORMSchemaParser.h"

/// Reads the schema dump of a Rails project, db/schema.rb, without running Ruby.
class RailsSchemaParser final : public SourceSchemaParser {
public:
    RailsSchemaParser()
        : SourceSchemaParser({ "Rails",
                               { "rails db:migrate", DriftCommand().effect + "\n\n" + dumpEffect },
                               { "rails db:schema:dump", dumpEffect } })
    {
    }

private:
    static constexpr auto dumpEffect = "Rails writes its schema file anew from the database: what the database lacks "
                                       "then goes from that file too.";

    ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const override;
};
