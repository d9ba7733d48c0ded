#pragma once

#include "drift/check/DriftCommand.h"
#include "model/SchemaInfo.h"
#include "platform/Error.h"

#include <QMap>
#include <QSet>
#include <functional>

/// The schema that a project declares. Code that a parser does not understand is never a difference, and only a broken
/// file ends the check: the tables that such code may touch are `partlyKnownTables`, and where even the table is
/// unknown, `notes` tell. For a single detail the comparison accepts anything: `unknownType`, `unknownDefault`, a
/// foreign key with an empty referenced table. An index on expressions that the parser cannot put into SQL has no
/// columns, and is found by its name.
struct ORMSchemaInfo {
    QString ormName;
    QList<TableInfo> tables;
    /// The file or folder that was read, to be shown.
    QString schemaFilePath;
    DriftCommand resolveCommand;
    DriftCommand pullCommand;
    /// Empty when the parser does not say.
    QSet<QString> managedSchemas;
    std::optional<QString> sourceVersion;
    /// A live table that the project does not answer for is never missing in its code.
    std::function<bool(const QString &tableName)> owns = [](const QString &) { return true; };
    /// The tables that it does not own are mostly those of packages, which each such project has.
    bool hasPackageTables = false;
    /// The tables that the parser does not fully understand, declared or not, by their names, each with the reason:
    /// "the call userstamps() in 1_add.php", or nothing. Of such a table it declares only what is sure. What else the
    /// database has there is no drift, and the result names the table.
    QMap<QString, QString> partlyKnownTables;
    /// Why any column may have got another name than the declared one, or nothing, as for those tables. Of a table where
    /// both sides have a column that the other lacks, these may be the same.
    QString unknownRename = {};
    /// The declared tables that the database may lack.
    QSet<QString> optionalTables;
    /// Sentences on what else was left out.
    QStringList notes;

    /// Of all its tables nobody can tell whether this database should have them.
    void makeTablesOptional(const QString &reason)
    {
        for (const TableInfo &table : std::as_const(tables))
            optionalTables << table.name;
        notes << reason + ", so a table that your database lacks is not reported.";
    }
};

class ORMSchemaParserError final : public Error {
public:
    using Error::Error;

    static ORMSchemaParserError fileNotFound(const QString &path)
    {
        return ORMSchemaParserError("Schema file not found at " + path);
    }
    static ORMSchemaParserError parseError(const QString &reason)
    {
        return ORMSchemaParserError("Failed to parse schema: " + reason);
    }
    static ORMSchemaParserError noModelsFound(const QString &path)
    {
        return ORMSchemaParserError("No models found in " + path);
    }
};
