#pragma once

#include "drift/check/ORMSchemaParser.h"

namespace typeorm {

/// What the data source says of names, for all that names nothing itself.
struct Naming {
    /// `optionFiles` are those that may hold what the project's configuration lacks: it may take its options from them,
    /// and a NestJS application needs no such file.
    static Naming of(const ORMProject &project, const QStringList &optionFiles);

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
