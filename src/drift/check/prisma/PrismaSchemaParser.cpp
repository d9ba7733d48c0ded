#include "drift/check/prisma/PrismaSchemaParser.h"

#include "drift/check/source/SourceFiles.h"
#include "model/sql/CanonicalSQL.h"

#include <QDir>
#include <QRegularExpression>

namespace {

struct Model {
    QString name;
    QString body;
};

struct Declarations {
    QList<Model> models;
    QSet<QString> enums;
    /// By the model's name.
    QHash<QString, QString> tableNames;
};

QString locateSchemaFile(const ORMProject &project, const std::stop_token &stop)
{
    QStringList candidates { "prisma/schema.prisma", "schema.prisma", "prisma/schema/schema.prisma",
                             "src/prisma/schema.prisma" };
    if (project.configPath.endsWith(".prisma"))
        candidates.prepend(project.configPath);
    const QDir root(project.root);
    for (const QString &candidate : std::as_const(candidates)) {
        if (root.exists(candidate))
            return root.filePath(candidate);
    }
    const auto isSchema = [](const QString &path) { return path.endsWith(".prisma"); };
    const QStringList found = findSourceFiles(project.root, { "node_modules" }, isSchema, stop);
    if (found.isEmpty())
        throw ORMSchemaParserError::fileNotFound("schema.prisma not found under " + project.root);
    return found.first();
}

Declarations readDeclarations(QString text)
{
    static const QRegularExpression comment(R"(("[^"\n]*+")|//.*)");
    static const QRegularExpression quoted(R"("[^"]*+")");
    static const QRegularExpression opening(R"(^\s*+(model|enum)\s++(\w+))");
    static const QRegularExpression tableName(R"re(@@map\s*\(\s*"([^"]+)")re");
    const auto openedBraces = [](QString line) {
        line.remove(quoted);
        return line.count('{') - line.count('}');
    };

    Declarations declared;
    const QStringList lines = text.replace(comment, "\\1").split('\n');
    for (auto line = lines.begin(); line != lines.end();) {
        const auto header = opening.match(*line);
        qsizetype depth = openedBraces(*line++);
        if (header.captured(1) == "enum")
            declared.enums.insert(header.captured(2));
        if (header.captured(1) != "model")
            continue;
        Model model { header.captured(2) };
        for (; depth > 0 && line != lines.end(); ++line) {
            depth += openedBraces(*line);
            model.body += *line + '\n';
        }
        const auto mapped = tableName.match(model.body);
        declared.tableNames.insert(model.name, mapped.hasMatch() ? mapped.captured(1) : model.name);
        declared.models << model;
    }
    return declared;
}

class ModelReader {
public:
    ModelReader(const Declarations &declared, DatabaseType dialect) : m_declared(declared), m_dialect(dialect) { }

    TableInfo read(const Model &model)
    {
        m_table = { .name = m_declared.tableNames.value(model.name), .schema = "public" };
        for (const QString &line : model.body.split('\n'))
            readField(line.trimmed());
        m_table.indexes = indexes(model, "index", "_idx_") + indexes(model, "unique", "_unique_") + m_table.indexes;
        readForeignKeys(model);
        return m_table;
    }

private:
    void readField(const QString &line)
    {
        static const QSet<QString> scalarTypes { "String",  "Int",      "BigInt", "Float", "Decimal",
                                                 "Boolean", "DateTime", "Json",   "Bytes" };
        static const QRegularExpression fieldPattern(R"(^(\w++)\s++(\w++)(\[\])?(\?)?(.*))");
        static const QRegularExpression columnName(R"re(@map\s*\(\s*"([^"]+)")re");
        static const QRegularExpression nativeType(R"(@db\.(\w+(?:\([^)]+\))?))");
        static const QRegularExpression defaultArgument(R"(@default\s*\(([^)]*)\))");

        const auto field = fieldPattern.match(line);
        const QString type = field.captured(2);
        const QString attributes = field.captured(5);
        ColumnDefinition column { .name = field.captured(1), .position = int(m_table.columns.size()) };
        if (m_declared.enums.contains(type))
            column.dataType = "USER-DEFINED";
        else if (!scalarTypes.contains(type))
            return;
        else if (const auto native = nativeType.match(attributes); native.hasMatch() && !field.hasCaptured(3))
            column.dataType = canonicalSQLType(native.captured(1), m_dialect);
        else
            column.dataType = sqlType(type, "Prisma", m_dialect) + field.captured(3);

        if (const auto mapped = columnName.match(attributes); mapped.hasMatch())
            column.name = mapped.captured(1);
        column.isPrimaryKey = attributes.contains("@id");
        column.isNullable = field.hasCaptured(4) && !column.isPrimaryKey;
        if (const QString value = defaultArgument.match(attributes).captured(1).remove('('); !value.isEmpty())
            column.defaultValue = canonicalDefaultExpression(value);
        if (attributes.contains("@unique"))
            m_table.indexes << IndexInfo { column.name + "_unique", { column.name }, true, "btree" };
        m_columnNames.insert(field.captured(1), column.name);
        m_table.columns << column;
    }

    QList<IndexInfo> indexes(const Model &model, const QString &attribute, const QString &infix) const
    {
        static const QRegularExpression pattern(R"(@@(index|unique)\s*\(\s*\[([^\]]+)\])");
        static const QRegularExpression decoration(R"(\([^)]*\)|["\s])");
        QList<IndexInfo> found;
        for (const QRegularExpressionMatch &match : pattern.globalMatch(model.body)) {
            if (match.captured(1) != attribute)
                continue;
            QStringList columns;
            for (const QString &field : match.captured(2).remove(decoration).split(',', Qt::SkipEmptyParts))
                columns << m_columnNames.value(field, field);
            found << IndexInfo { m_table.name + infix + QString::number(found.size()), columns, attribute == "unique",
                                 "btree" };
        }
        return found;
    }

    void readForeignKeys(const Model &model)
    {
        static const QRegularExpression relation(
            R"(\b(\w++)\??\s++@relation\s*\([^)]*fields:\s*\[([^\]]+)\][^)]*references:\s*\[([^\]]+)\])");
        for (const QRegularExpressionMatch &match : relation.globalMatch(model.body)) {
            const QString field = match.captured(2).trimmed();
            m_table.foreignKeys << ForeignKeyInfo {
                .name = m_table.name + "_fk_" + QString::number(m_table.foreignKeys.size()),
                .sourceColumn = m_columnNames.value(field, field),
                .referencedTable = m_declared.tableNames.value(match.captured(1), match.captured(1)),
                .referencedColumn = match.captured(3).trimmed(),
            };
        }
    }

    const Declarations &m_declared;
    const DatabaseType m_dialect;
    TableInfo m_table;
    /// By the field's name.
    QHash<QString, QString> m_columnNames;
};

}

PrismaSchemaParser::PrismaSchemaParser()
    : SourceSchemaParser({ "Prisma",
                           { "{runner} prisma migrate dev --name drift_fix", {}, true },
                           { "{runner} prisma db pull", {}, true } })
{
}

ORMSchemaInfo PrismaSchemaParser::read(const ORMProject &project, const std::stop_token &stop) const
{
    const QString path = locateSchemaFile(project, stop);
    const Declarations declared = readDeclarations(readSourceText(path));
    if (declared.models.isEmpty())
        throw ORMSchemaParserError::noModelsFound(path);
    QList<TableInfo> tables;
    for (const Model &model : declared.models)
        tables << ModelReader(declared, project.databaseType).read(model);
    return schemaInfo(std::move(tables), path);
}
