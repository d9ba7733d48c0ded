#pragma once

#include "drift/check/ORMSchemaParser.h"

namespace typeorm {

/// What the data source says of names, for all that names nothing itself.
struct Naming {
    static Naming of(const ORMProject &project);

    QString column(const QString &property) const;
    /// Of one that is made for a relation: `words` has "_" between them.
    QString joinColumn(const QString &words) const;

    QString schema = "public";
    QString tablePrefix;
    /// As the package typeorm-naming-strategies has it.
    bool isSnakeCase = false;
    /// What decides on the names in a way that nobody knows. Mostly nothing.
    QString unknownRule;
};

}
