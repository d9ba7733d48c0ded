#pragma once

#include "drift/check/ORMSchemaParser.h"

/// Reads the models of a Django project without running Python.
class DjangoSchemaParser final : public SourceSchemaParser {
public:
    DjangoSchemaParser()
        : SourceSchemaParser({ "Django",
                               { "python manage.py makemigrations && python manage.py migrate" },
                               { "python manage.py inspectdb", {}, true } })
    {
    }

private:
    ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const override;
};
