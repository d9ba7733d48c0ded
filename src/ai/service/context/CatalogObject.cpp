#include "ai/service/context/CatalogObject.h"

#include "model/sql/SQLSecrets.h"
#include "platform/text/Characters.h"

namespace {

QString compactTypeName(const QString &type)
{
    using Names = std::pair<QLatin1String, QLatin1String>;
    using namespace Qt::StringLiterals;
    static constexpr Names wholeNames[] { { "int4"_L1, "int"_L1 },
                                          { "int8"_L1, "int"_L1 },
                                          { "bool"_L1, "bool"_L1 },
                                          { "text"_L1, "text"_L1 },
                                          { "date"_L1, "date"_L1 } };
    static constexpr Names partsOfNames[] { { "character varying"_L1, "text"_L1 },
                                            { "varchar"_L1, "text"_L1 },
                                            { "timestamp"_L1, "timestamp"_L1 },
                                            { "integer"_L1, "int"_L1 },
                                            { "boolean"_L1, "bool"_L1 },
                                            { "uuid"_L1, "uuid"_L1 },
                                            { "json"_L1, "json"_L1 },
                                            { "serial"_L1, "serial"_L1 },
                                            { "bigint"_L1, "bigint"_L1 },
                                            { "numeric"_L1, "numeric"_L1 },
                                            { "decimal"_L1, "numeric"_L1 },
                                            { "double"_L1, "float"_L1 },
                                            { "float"_L1, "float"_L1 } };
    const QString lowered = type.toLower();
    for (const auto &[name, compact] : wholeNames) {
        if (lowered == name)
            return compact;
    }
    for (const auto &[part, compact] : partsOfNames) {
        if (lowered.contains(part))
            return compact;
    }
    return type;
}

/// Of an enumerated type, but not all countries of the world in each table.
QString labelsOf(const ColumnDefinition &column)
{
    QStringList labels = column.enumValues.value_or(QStringList());
    labels.replaceInStrings("'", "''");
    return labels.isEmpty() || labels.size() > 30 ? QString() : "('" + labels.join("', '") + "')";
}

std::optional<QString> ifWithin(qsizetype limit, const QString &text)
{
    return characterCount(text) <= limit ? std::optional(text) : std::nullopt;
}

/// Lines between a header and ");", for which room is always kept.
class Block {
public:
    Block(const QString &header, qsizetype limit) : m_text(header), m_room(limit - characterCount(header) - 3) { }

    bool hasRoomToClose() const { return m_room >= 0; }
    QString closed() const { return m_text + "\n);"; }

    /// False when some were left out, which a note then says.
    bool add(const QStringList &lines, const char *noun)
    {
        for (qsizetype left = lines.size(); left > 0; --left) {
            const qsizetype reserve = left > 1 ? note(left - 1, noun).size() + 1 : 0;
            if (!addLine(lines[lines.size() - left], reserve)) {
                addNote(left, noun);
                return false;
            }
        }
        return true;
    }

    void addNote(qsizetype count, const char *noun) { addLine(note(count, noun), 0); }

private:
    static QString note(qsizetype count, const char *noun) { return QString("  … %1 %2 omitted").arg(count).arg(noun); }

    bool addLine(const QString &line, qsizetype reserve)
    {
        const qsizetype length = 1 + characterCount(line);
        if (length + reserve > m_room)
            return false;
        m_text += '\n' + line;
        m_room -= length;
        return true;
    }

    QString m_text;
    qsizetype m_room;
};

}

CatalogObject::CatalogObject(const QString &schema, const TableInfo &table, bool isView, DatabaseType dialect)
    : m_schema(schema),
      m_table(&table),
      m_key(schema + '.' + table.name),
      m_isView(isView),
      m_names(dialect)
{
}

QStringList CatalogObject::targetKeys() const
{
    QStringList keys;
    for (const ForeignKeyInfo &key : m_table->foreignKeys)
        keys << key.referencedSchema.value_or(m_schema) + '.' + key.referencedTable;
    return keys;
}

QString CatalogObject::signature() const { return (m_isView ? "VIEW " : "TABLE ") + quotedName(); }

QString CatalogObject::quotedTarget(const ForeignKeyInfo &key) const
{
    return quoted(key.referencedSchema.value_or(m_schema)) + '.' + quoted(key.referencedTable);
}

QStringList CatalogObject::columnEntries() const
{
    QStringList entries;
    for (const ColumnDefinition &column : m_table->columns) {
        entries << quoted(column.name) + (column.isPrimaryKey ? " PK " : " ") + compactTypeName(column.dataType)
                + labelsOf(column);
    }
    return entries;
}

std::optional<QString> CatalogObject::detail(qsizetype limit) const
{
    const QString start = signature();
    // Once the catalog is full, this spares thousands of tables the work below.
    if (characterCount(start) + 3 * m_table->columns.size() > limit)
        return std::nullopt;
    QStringList keys;
    for (const ForeignKeyInfo &key : m_table->foreignKeys)
        keys << "FK " + quoted(key.sourceColumn) + "->" + quotedTarget(key) + '.' + quoted(key.referencedColumn);
    return ifWithin(limit,
                    start + '(' + columnEntries().join(", ") + (keys.isEmpty() ? ")" : ") | ") + keys.join(", "));
}

std::optional<QString> CatalogObject::reducedDetail(qsizetype limit) const
{
    const QStringList entries = columnEntries();
    const auto lineWith = [&](qsizetype keptCount) {
        QStringList kept = entries.first(keptCount);
        QStringList omitted;
        if (keptCount < entries.size())
            omitted << QString::number(entries.size() - keptCount) + " columns";
        if (!m_table->foreignKeys.isEmpty())
            omitted << QString::number(m_table->foreignKeys.size()) + " relationships";
        if (!omitted.isEmpty())
            kept << "… " + omitted.join(", ") + " omitted";
        return ifWithin(limit, signature() + '(' + kept.join(", ") + ')');
    };
    qsizetype keptCount = 0;
    while (keptCount < entries.size() && lineWith(keptCount + 1))
        ++keptCount;
    return lineWith(keptCount);
}

std::optional<QString> CatalogObject::fullDetails(qsizetype limit) const
{
    Block block(signature() + " (", limit);
    if (!block.hasRoomToClose())
        return std::nullopt;
    QStringList columns;
    for (const ColumnDefinition &column : m_table->columns) {
        columns << "  " + quoted(column.name) + ' ' + column.dataType + labelsOf(column)
                + (column.isPrimaryKey ? " PRIMARY KEY" : "") + (column.isNullable ? "" : " NOT NULL")
                + (column.defaultValue && !namesSecret(column.name) ? " DEFAULT " + *column.defaultValue : "") + ',';
    }
    QStringList keys;
    for (const ForeignKeyInfo &key : m_table->foreignKeys) {
        keys << "  FOREIGN KEY (" + quoted(key.sourceColumn) + ") REFERENCES " + quotedTarget(key) + '('
                + quoted(key.referencedColumn) + "),";
    }
    if (block.add(columns, "columns"))
        block.add(keys, "relationships");
    else if (!keys.isEmpty())
        block.addNote(keys.size(), "relationships");
    return block.closed();
}
