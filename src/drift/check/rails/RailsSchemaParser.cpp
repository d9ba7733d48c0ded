#include "drift/check/rails/RailsSchemaParser.h"

#include "drift/check/rails/RailsColumn.h"
#include "drift/check/source/SourceCode.h"
#include "drift/check/source/SourceFiles.h"
#include "model/sql/CanonicalSQL.h"
#include "model/sql/SQLLexer.h"

#include <QDir>
#include <QRegularExpression>

namespace {

/// A line that ends in a comma goes on.
QList<SourceTokens> statementsOf(SourceTokens tokens)
{
    QList<SourceTokens> statements;
    for (const SourceTokens line : splitLines(tokens)) {
        if (!statements.isEmpty() && statements.last().back().is(u","))
            statements.last() = { statements.last().begin(), line.end() };
        else
            statements << line;
    }
    return statements;
}

/// Of a call with or without parentheses, up to its block.
SourceArguments argumentsOf(SourceTokens tokens)
{
    if (startsWith(tokens, { u"(" }))
        return { tokens[0].children, u":" };
    return { { tokens.begin(), std::ranges::find_if(tokens, [](const SourceToken &token) { return token.is(u"do"); }) },
             u":" };
}

/// One name, or a list of them.
QStringList namesIn(SourceTokens tokens)
{
    QStringList names;
    for (const SourceTokens item : listItems(tokens)) {
        if (const auto name = rubyName(item))
            names << *name;
    }
    return names;
}

/// "lower(a), b" has two.
QStringList splitKeys(const QString &sql, DatabaseType dialect)
{
    QStringList keys;
    qsizetype start = 0;
    for (const SQLToken &token : SQLLexer::tokenize(sql, dialect)) {
        if (token.depth == 0 && token.isSymbol(',')) {
            keys << sql.sliced(start, token.position - start).trimmed();
            start = token.end();
        }
    }
    return keys << sql.sliced(start).trimmed();
}

/// The column that Rails takes for a key to this table: of the singulars that its name may have, the one that is there.
QString conventionalColumn(const TableInfo &table, const QString &target)
{
    static const std::pair<QString, QString> endings[] {
        { "s", "" },         { "es", "" },     { "ies", "y" },         { "", "" },       { "ves", "f" },
        { "ves", "fe" },     { "ses", "sis" }, { "zzes", "z" },        { "ices", "ex" }, { "ices", "ix" },
        { "a", "um" },       { "i", "us" },    { "people", "person" }, { "men", "man" }, { "children", "child" },
        { "mice", "mouse" }, { "oxen", "ox" }, { "axes", "axis" },
    };
    for (const auto &[plural, singular] : endings) {
        if (!target.endsWith(plural))
            continue;
        if (const QString column = target.chopped(plural.size()) + singular + "_id"; table.column(column))
            return column;
    }
    return target.left(target.size() - 1) + "_id";
}

/// Some projects had these in their dump before Rails did.
std::optional<QString> virtualTableMadeBy(const QString &sql)
{
    static const QRegularExpression creation(R"re((?i)^\s*CREATE VIRTUAL TABLE (?:IF NOT EXISTS )?["`]?(\w+))re");
    const auto match = creation.match(sql);
    return match.hasMatch() ? std::optional(match.captured(1)) : std::nullopt;
}

class SchemaDump {
public:
    SchemaDump(const SourceCode &code, DatabaseType dialect) : m_dialect(dialect)
    {
        bool isInTable = false;
        int openBlocks = 0;
        for (const SourceTokens statement : statementsOf(code.tokens())) {
            const bool opensBlock
                = std::ranges::any_of(statement, [](const SourceToken &token) { return token.is(u"do"); });
            openBlocks += opensBlock;
            if (statement[0].is(u"end")) {
                --openBlocks;
                isInTable = false;
            } else if (statement[0].is(u"create_table")) {
                isInTable = addTable(argumentsOf(statement.subspan(1))) && opensBlock;
            } else if (statement[0].is(u"create_virtual_table")) {
                addVirtualTable(rubyName(argumentsOf(statement.subspan(1)).at(0)));
            } else if (statement[0].is(u"execute")) {
                addVirtualTable(virtualTableMadeBy(rubyName(argumentsOf(statement.subspan(1)).at(0)).value_or("")));
            } else if (isInTable && startsWith(statement, { u"", u".", u"" })) {
                addMember(statement[2].text.toString(), argumentsOf(statement.subspan(3)));
            } else if (statement[0].is(u"add_foreign_key") || statement[0].is(u"add_index")) {
                const SourceArguments arguments = argumentsOf(statement.subspan(1));
                // A dump that was changed by hand: `add_index … if adapter_name == "Mysql2"`.
                if (std::ranges::any_of(statement,
                                        [](const auto &token) { return token.is(u"if") || token.is(u"unless"); }))
                    conditionalTables << rubyName(arguments.at(0)).value_or("").section('.', -1);
                else
                    addToEarlierTable(statement[0].text, arguments);
            }
        }
        if (openBlocks > 0)
            throw ORMSchemaParserError::parseError(code.path() + ": a block is never closed");
    }

    QList<TableInfo> tables;
    /// SQLite's, whose module decides on their columns.
    QSet<QString> virtualTables;
    /// Those that may have more than is written here.
    QSet<QString> conditionalTables;

private:
    void addVirtualTable(const std::optional<QString> &name)
    {
        if (name) {
            tables.append({ .name = *name, .schema = "public" });
            virtualTables << *name;
        }
    }

    bool addTable(const SourceArguments &options)
    {
        const auto name = rubyName(options.at(0));
        if (!name)
            return false;
        m_places.insert(*name, tables.size());
        tables.append(
            { .name = name->section('.', -1), .schema = name->contains('.') ? name->section('.', 0, 0) : "public" });

        const bool isComposite = startsWith(options[u"primary_key"], { u"[" });
        m_compositeKey = isComposite ? namesIn(options[u"primary_key"]) : QStringList();
        if (isComposite || options.is(u"id", u"false"))
            return true;
        // `id: { type: :string, limit: 8 }`, or the same options beside `id: :string`.
        const bool isNested = startsWith(options[u"id"], { u"{" });
        const SourceArguments keyOptions = isNested ? SourceArguments(options[u"id"][0].children, u":") : options;
        ColumnDefinition key
            = railsColumn(rubyName(options[u"primary_key"]).value_or("id"),
                          rubyName(keyOptions[isNested ? u"type" : u"id"]).value_or("bigint"), keyOptions, m_dialect);
        key.isPrimaryKey = true;
        key.isNullable = false;
        tables.last().columns << key;
        return true;
    }

    void addMember(const QString &method, const SourceArguments &arguments)
    {
        TableInfo &table = tables.last();
        if (method == u"index" || method == u"unique_constraint") {
            addIndex(table, arguments.at(0), arguments, method != u"index");
        } else if (method == u"exclusion_constraint") {
            if (const auto name = rubyName(arguments[u"name"]))
                table.indexes.append({ .name = *name });
        } else if (const auto name = rubyName(arguments.at(0)); name && method != u"check_constraint") {
            ColumnDefinition column = railsColumn(*name, method, arguments, m_dialect);
            column.position = int(table.columns.size());
            column.isPrimaryKey = m_compositeKey.contains(*name);
            table.columns << column;
        }
    }

    void addIndex(TableInfo &table, SourceTokens keys, const SourceArguments &options, bool isUnique) const
    {
        const auto expressions = stringValue(keys);
        table.indexes.append({
            .name = rubyName(options[u"name"]).value_or(table.name + "_idx_" + QString::number(table.indexes.size())),
            .columns = expressions ? splitKeys(*expressions, m_dialect) : namesIn(keys),
            .isUnique = isUnique || options.is(u"unique", u"true"),
            .indexType = "btree",
        });
    }

    void addToEarlierTable(QStringView method, const SourceArguments &arguments)
    {
        const qsizetype place = m_places.value(rubyName(arguments.at(0)).value_or(""), -1);
        if (place < 0)
            return;
        TableInfo &table = tables[place];
        if (method == u"add_index") {
            addIndex(table, arguments.at(1), arguments, false);
            return;
        }
        const QString target = rubyName(arguments.at(1)).value_or("").section('.', -1);
        const QString name = rubyName(arguments[u"name"]).value_or(table.name + "_fk_" + QString::number(m_keyCount++));
        const QStringList columns = arguments.has(u"column") ? namesIn(arguments[u"column"])
                                                             : QStringList { conventionalColumn(table, target) };
        for (int position = 0; position < columns.size(); ++position) {
            table.foreignKeys.append({ .name = name,
                                       .sourceColumn = columns[position],
                                       .referencedTable = target,
                                       .referencedColumn = namesIn(arguments[u"primary_key"]).value(position, "id"),
                                       .position = position });
        }
    }

    DatabaseType m_dialect;
    QHash<QString, qsizetype> m_places;
    /// Of the table that is being read.
    QStringList m_compositeKey;
    int m_keyCount = 0;
};

/// A virtual table keeps its content in tables whose names begin with its own.
bool isShadowTable(const QString &name, const QSet<QString> &virtualTables)
{
    // Of full-text search, of R*Tree and Geopoly, and of vectors.
    static const QRegularExpression ending("_(data|idx|content|docsize|config|segments|segdir|stat|node|rowid|parent"
                                           "|chunks|rowids|info|auxiliary|(vector_chunks|metadata)\\w*)$");
    return virtualTables.contains(name.left(name.indexOf(ending)));
}

/// Before version 7 Rails left a default like CURRENT_TIMESTAMP out of the dump of an SQLite database.
void leaveDefaultsOfMomentsOpen(QList<TableInfo> &tables)
{
    for (TableInfo &table : tables) {
        for (ColumnDefinition &column : table.columns) {
            if (!column.defaultValue && (column.dataType == u"timestamp" || column.dataType == u"date"))
                column.defaultValue = unknownDefault;
        }
    }
}

}

ORMSchemaInfo RailsSchemaParser::read(const ORMProject &project, const std::stop_token &) const
{
    const QString path
        = QDir(project.root).filePath(project.configPath.isEmpty() ? "db/schema.rb" : project.configPath);
    const QString inSQL = path.endsWith(u".sql") ? path : QFileInfo(path).path() + "/structure.sql";
    if (QFile::exists(inSQL) && (inSQL == path || !QFile::exists(path)))
        throw ORMSchemaParserError::parseError(inSQL + " is written in SQL. Only a schema.rb can be compared.");
    const QString text = readSourceText(path);
    SchemaDump dump(SourceCode(text, SourceLanguage::ruby, path), project.databaseType);
    if (dump.tables.isEmpty())
        throw ORMSchemaParserError::noModelsFound(path);
    if (project.databaseType == DatabaseType::sqlite && !text.contains(u"ActiveRecord::Schema["))
        leaveDefaultsOfMomentsOpen(dump.tables);

    // For a table with a type that it does not know, Rails writes only a comment.
    static const QRegularExpression omission(R"re(^# Could not dump table "(?:[^"\n]*\.)?([^"\n]+)")re",
                                             QRegularExpression::MultilineOption);
    ORMSchemaInfo schema = schemaInfo(std::move(dump.tables), path);
    for (const auto &match : omission.globalMatch(text))
        schema.partlyKnownTables.insert(match.captured(1), {});
    for (const QString &name : dump.virtualTables + dump.conditionalTables)
        schema.partlyKnownTables.insert(name, {});
    schema.owns
        = [virtualTables = dump.virtualTables](const QString &name) { return !isShadowTable(name, virtualTables); };
    return schema;
}
