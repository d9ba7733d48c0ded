#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

#include <QMap>
#include <QSet>
#include <map>

namespace eloquent {

/// The database as the migrations so far have left it.
struct SchemaDraft {
    /// Null for one that no migration has created.
    TableInfo *table(const QString &name);
    /// For a table of which the migrations tell only part of the story: one of a package, or of another connection.
    void disown(const QString &name, const QString &reason = {});
    void dropTable(const QString &name);
    void renameTable(const QString &from, const QString &to);
    /// Takes its indexes and keys along.
    void dropColumn(TableInfo &table, const QString &name) const;

    DatabaseType dialect;
    /// Before Laravel 11, `change()` kept what it did not mention, and an SQLite table got no keys once it existed.
    bool isBeforeLaravel11 = false;
    std::map<QString, TableInfo> tables = {};
    /// With the reasons, which may be empty.
    QMap<QString, QString> partlyKnownTables = {};
    /// The expressions, as written, under whose unknown values tables were created.
    QSet<QString> unknownNames = {};
    QSet<QString> droppedTables = {};
};

}
