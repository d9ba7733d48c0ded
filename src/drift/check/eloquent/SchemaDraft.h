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
    void dropTable(const QString &name);
    /// Any name may be that one, also of a table that was dropped before. `reason` is what `unknownNames` keeps.
    void createUnnamed(const QString &reason);
    void renameTable(const QString &from, const QString &to);
    /// Takes its indexes and keys along.
    void dropColumn(TableInfo &table, const QString &name) const;

    /// Laravel puts it before the name of every table, which a migration leaves out.
    void addPrefix(const QString &prefix);

    // What cannot be known without running a migration. A reason goes on from "because of ", and may be empty.

    /// The table may have more than is written here.
    void concede(const QString &name, const QString &reason);
    /// Nothing is known of the table, not even whether it is there.
    void disown(const QString &name, const QString &reason = {});
    /// Any table may have more, or may also be gone.
    void concedeAll(const QString &reason);
    void doubtAll(const QString &reason);
    /// Nothing that bears one of these names, or lies over a column of that name, is sure any more.
    void forget(TableInfo &table, const QStringList &names) const;
    /// What is sure when either this or the other is the case.
    void mergeWith(const SchemaDraft &other, const QString &reason);

    DatabaseType dialect;
    /// Before Laravel 11, `change()` kept what it did not mention, and an SQLite table got no keys once it existed.
    bool isBeforeLaravel11 = false;
    /// The project uses Laravel 11 now, but some databases ran the present migration before.
    bool mayPredateLaravel11 = false;
    QString configFolder = {};
    std::map<QString, TableInfo> tables = {};
    /// With the reasons.
    QMap<QString, QString> partlyKnownTables = {};
    /// Why any column may bear another name by now; mostly nothing.
    QString unknownRename = {};
    /// Those of `tables` that may be there or not.
    QSet<QString> optionalTables = {};
    /// The expressions, as written, under whose unknown values tables were created; for an SQL statement, its reason.
    QSet<QString> unknownNames = {};
    QSet<QString> droppedTables = {};
};

}
