#include "ai/service/context/AIContextBuilder.h"
#include "ai/service/context/CatalogObject.h"
#include "ai/service/context/Singular.h"
#include "platform/text/Characters.h"

#include <QMap>
#include <QRegularExpression>
#include <QSet>

namespace {

using Objects = QList<CatalogObject>;
using Keys = QSet<QString>;

Objects objectsOf(const SchemaInfo &schema, DatabaseType dialect)
{
    Objects objects;
    for (const SchemaEntry &entry : schema.schemas) {
        for (const TableInfo &table : entry.tables)
            objects.emplaceBack(entry.name, table, false, dialect);
        for (const TableInfo &view : entry.views)
            objects.emplaceBack(entry.name, view, true, dialect);
    }
    return objects;
}

/// Only the first occurrence is looked at.
bool containsWholeWord(const QString &text, const QString &word)
{
    const auto isPartOfName = [&text](qsizetype at) {
        return at >= 0 && at < text.size() && (text[at].isLetterOrNumber() || text[at].isMark() || text[at] == '_');
    };
    const qsizetype start = text.indexOf(word);
    return start >= 0 && !isPartOfName(start - 1) && !isPartOfName(start + word.size());
}

/// "zebra crossings", "zebra_crossing" and "ZebraCrossing" are the same.
QString asSpoken(QString name)
{
    static const QRegularExpression gaps(R"([^\p{L}\p{M}\p{N}]+)");
    return singular(name.remove(gaps));
}

/// A bare name asks for the objects of that name in all schemas, unless the text also has it with a schema.
Keys requestedKeys(const Objects &objects, const QString &conversation)
{
    constexpr qsizetype mostWordsOfAName = 4;
    static const QRegularExpression boundary(R"([^\p{L}\p{M}\p{N}_]+)");
    const QString text = conversation.toLower();
    const QStringList words = text.split(boundary, Qt::SkipEmptyParts);
    Keys bareNames;
    for (qsizetype first = 0; first < words.size(); ++first) {
        QString name;
        for (const QString &word : words.sliced(first, std::min(words.size() - first, mostWordsOfAName)))
            bareNames << asSpoken(name += word);
    }
    Keys keys;
    for (const CatalogObject &object : objects) {
        if (containsWholeWord(text, object.key().toLower()) || containsWholeWord(text, object.quotedName().toLower())) {
            keys << object.key();
            bareNames.remove(asSpoken(object.table().name));
        }
    }
    for (const CatalogObject &object : objects) {
        if (bareNames.contains(asSpoken(object.table().name)))
            keys << object.key();
    }
    return keys;
}

/// One step along the foreign keys, in both directions.
Keys relatedKeys(const Objects &objects, const Keys &focus)
{
    Keys keys;
    for (const CatalogObject &object : objects) {
        for (const QString &target : object.targetKeys()) {
            if (focus.contains(object.key()))
                keys << target;
            if (focus.contains(target))
                keys << object.key();
        }
    }
    return keys;
}

Objects inCatalogOrder(const Objects &objects, const Keys &requested, const QString &activeKey)
{
    const Keys related = relatedKeys(objects, Keys(requested) << activeKey);
    std::vector<std::tuple<int, QByteArray, qsizetype>> places;
    for (const CatalogObject &object : objects) {
        const QString &key = object.key();
        const int rank = requested.contains(key) ? 0 : key == activeKey ? 1 : related.contains(key) ? 2 : 3;
        places.emplace_back(rank, key.normalized(QString::NormalizationForm_C).toUtf8(), qsizetype(places.size()));
    }
    std::sort(places.begin(), places.end());
    Objects sorted;
    for (const auto &[rank, key, index] : places)
        sorted << objects[index];
    return sorted;
}

/// Names every object. Those that come first also get their columns, as far as the room lasts.
class Catalog {
public:
    Catalog(const Objects &objects, qsizetype budget) : m_budget(budget)
    {
        Keys schemas;
        for (const CatalogObject &object : objects) {
            m_names += lengthOfName(object);
            schemas << object.quotedSchema();
        }
        for (const QString &schema : std::as_const(schemas))
            m_names += beginningOfNames(schema).size() + 1;
        // The names of thousands of tables leave no room, and what was asked about still gets some.
        m_limit = std::max(budget, m_names + budget / 2);
    }

    /// Where they do not all fit, each gets an equal share of the room.
    void addRequested(const Objects &objects)
    {
        addHeader("Requested schema objects:");
        qsizetype needed = 0;
        for (const CatalogObject &object : objects) {
            const auto detail = object.detail(m_limit);
            needed += (detail ? characterCount(*detail) : m_limit) + 1 - lengthOfName(object);
        }
        const bool doAllFit = needed <= room();
        for (qsizetype index = 0; index < objects.size(); ++index) {
            const CatalogObject &object = objects[index];
            const qsizetype share = roomFor(object) / (doAllFit ? 1 : objects.size() - index);
            const auto detail = object.detail(share);
            describe(object, detail ? detail : object.reducedDetail(share));
        }
    }

    void addActive(const CatalogObject &object)
    {
        const QString header = "Active table details:\n";
        const auto details = object.fullDetails(std::min(m_budget / 3, roomFor(object) - header.size()));
        describe(object, details ? std::optional<QString>(header + *details) : std::nullopt);
    }

    void addOthers(const Objects &objects)
    {
        const QString header = "Schema catalog (requested, active, and related objects first):";
        bool hasHeader = false;
        for (const CatalogObject &object : objects) {
            if (m_described.contains(object.key()))
                continue;
            const auto detail = object.detail(roomFor(object) - (hasHeader ? 0 : header.size() + 1));
            if (detail && !std::exchange(hasHeader, true))
                addHeader(header);
            describe(object, detail);
        }
    }

    void nameTheRest(const Objects &objects)
    {
        QMap<QString, QStringList> names;
        for (const CatalogObject &object : objects) {
            if (!m_described.contains(object.key()))
                names[object.quotedSchema()] << object.quotedTable();
        }
        for (const auto &[schema, tables] : names.asKeyValueRange())
            m_lines << beginningOfNames(schema) + tables.join(", ");
    }

    QString text() const { return m_lines.join('\n'); }

private:
    static QString beginningOfNames(const QString &schema)
    {
        return "Also in " + schema + ", without room here for the columns: ";
    }
    /// With the comma behind it.
    static qsizetype lengthOfName(const CatalogObject &object) { return characterCount(object.quotedTable()) + 2; }

    qsizetype room() const { return m_limit - m_used - m_names; }
    /// Whose name then needs none.
    qsizetype roomFor(const CatalogObject &object) const
    {
        return room() + (m_described.contains(object.key()) ? 0 : lengthOfName(object)) - 1;
    }

    void addHeader(const QString &line)
    {
        m_lines << line;
        m_used += line.size() + 1;
    }

    void describe(const CatalogObject &object, const std::optional<QString> &description)
    {
        if (!description)
            return;
        m_lines << *description;
        m_used += characterCount(*description) + 1;
        if (!m_described.contains(object.key()))
            m_names -= lengthOfName(object);
        m_described << object.key();
    }

    qsizetype m_budget;
    qsizetype m_limit = 0;
    QStringList m_lines;
    qsizetype m_used = 0;
    /// What the names of all that is not described will take.
    qsizetype m_names = 0;
    Keys m_described;
};

}

QString AIContextBuilder::schemaContext(const SchemaInfo &schema, const std::optional<TableInfo> &activeTable,
                                        const QString &conversation, DatabaseType databaseType, qsizetype budget)
{
    Objects objects = objectsOf(schema, databaseType);
    if (objects.isEmpty())
        return {};
    const Keys requested = requestedKeys(objects, conversation);
    const QString activeKey = activeTable ? activeTable->id() : QString();
    objects = inCatalogOrder(objects, requested, activeKey);
    Catalog catalog(objects, budget);
    if (!requested.isEmpty())
        catalog.addRequested(objects.first(requested.size()));
    const auto active = std::ranges::find(objects, activeKey, &CatalogObject::key);
    if (active != objects.end())
        catalog.addActive(*active);
    catalog.addOthers(objects);
    catalog.nameTheRest(objects);
    return catalog.text();
}
