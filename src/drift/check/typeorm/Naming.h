#pragma once

#include "drift/check/ORMSchemaParser.h"

namespace typeorm {

class ProjectClasses;

/// What the data source says of names, for all that names nothing itself.
struct Naming {
    static Naming of(ProjectClasses &classes, DatabaseType dialect);

    QString column(const QString &property) const;
    /// Of one that is made for a relation: `words` has "_" between them.
    QString joinColumn(const QString &words) const;

    QString schema = "public";
    QString tablePrefix;
    /// As the package typeorm-naming-strategies has it.
    bool isSnakeCase = false;
    /// TypeORM's own, where they have other names than usual.
    QSet<QString> internalTables;
    /// What decides on the names in a way that nobody knows. Mostly nothing.
    QString unknownRule;
};

}
