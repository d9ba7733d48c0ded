#include "ai/service/context/AIContextBuilder.h"
#include "ai/service/context/CatalogObject.h"
#include "ai/service/context/Singular.h"
#include "platform/text/Characters.h"
#include "platform/text/CountText.h"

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
    if (conversation.isEmpty())
        return {};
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

/// First what the question is about, then the open table, then what was spoken of before, the latest first, and then what
/// belongs to the first two.
Objects inCatalogOrder(const Objects &objects, const Keys &requested, const QString &activeKey,
                       const QString &conversation)
{
    const Keys related = relatedKeys(objects, Keys(requested) << activeKey);
    const Keys earlier = requestedKeys(objects, conversation);
    const QString said = conversation.toLower();
    std::vector<std::tuple<int, qsizetype, QByteArray, qsizetype>> places;
    for (const CatalogObject &object : objects) {
        const QString &key = object.key();
        const int rank = requested.contains(key) ? 0
            : key == activeKey                   ? 1
            : earlier.contains(key)              ? 2
            : related.contains(key)              ? 3
                                                 : 4;
        const qsizetype lastSaid = rank == 2 ? said.lastIndexOf(object.table().name.toLower()) : 0;
        places.emplace_back(rank, -lastSaid, key.normalized(QString::NormalizationForm_C).toUtf8(),
                            qsizetype(places.size()));
    }
    std::sort(places.begin(), places.end());
    Objects sorted;
    for (const auto &[rank, lastSaid, key, index] : places)
        sorted << objects[index];
    return sorted;
}

/// Never longer than its budget. What comes first gets its columns; of the rest as many are named as have room.
class Catalog {
public:
    explicit Catalog(qsizetype budget) : m_budget(budget), m_room(budget - countOf(1'000'000).size()) { }

    /// Where they do not all fit, each gets an equal share of the room.
    void addRequested(const Objects &objects)
    {
        addLine("Requested schema objects:");
        qsizetype needed = 0;
        for (const CatalogObject &object : objects) {
            const auto detail = object.detail(m_room);
            needed += detail ? characterCount(*detail) + 1 : m_room + 1;
        }
        const bool doAllFit = needed <= m_room;
        for (qsizetype index = 0; index < objects.size(); ++index) {
            const qsizetype share = m_room / (doAllFit ? 1 : objects.size() - index) - 1;
            const auto detail = objects[index].detail(share);
            describe(objects[index], detail ? detail : objects[index].reducedDetail(share));
        }
    }

    /// Other names take up to half of what is left.
    void keepRoomForNames(const Objects &objects)
    {
        Keys schemas;
        for (const CatalogObject &object : objects) {
            if (!m_described.contains(object.key()))
                m_names += lengthOfName(object);
            schemas << object.quotedSchema();
        }
        for (const QString &schema : std::as_const(schemas))
            m_names += beginningOfNames(schema).size();
        m_mostForNames = m_room / 2;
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
                addLine(header);
            describe(object, detail);
        }
    }

    void nameTheRest(const Objects &objects)
    {
        QMap<QString, QStringList> names;
        qsizetype unnamed = 0;
        for (const CatalogObject &object : objects) {
            if (m_described.contains(object.key()))
                continue;
            const QString schema = object.quotedSchema();
            const qsizetype length
                = lengthOfName(object) + (names.contains(schema) ? 0 : beginningOfNames(schema).size());
            if (length > m_room) {
                ++unnamed;
                continue;
            }
            m_room -= length;
            names[schema] << object.quotedTable();
        }
        for (const auto &[schema, tables] : names.asKeyValueRange())
            m_lines << beginningOfNames(schema) + tables.join(", ");
        if (unnamed > 0)
            m_lines << countOf(unnamed);
    }

    QString text() const { return m_lines.join('\n'); }

private:
    static QString beginningOfNames(const QString &schema)
    {
        return "Also in " + schema + ", without room here for the columns: ";
    }
    static QString countOf(qsizetype tables) { return "and " + counted(tables, "more table"); }
    /// With the comma behind it.
    static qsizetype lengthOfName(const CatalogObject &object) { return characterCount(object.quotedTable()) + 2; }

    /// Without its name, which then needs none.
    qsizetype roomFor(const CatalogObject &object) const
    {
        const qsizetype own = m_described.contains(object.key()) ? 0 : lengthOfName(object);
        return m_room - std::min(m_names - own, m_mostForNames) - 1;
    }

    void addLine(const QString &line)
    {
        m_lines << line;
        m_room -= characterCount(line) + 1;
    }

    void describe(const CatalogObject &object, const std::optional<QString> &description)
    {
        if (!description)
            return;
        addLine(*description);
        if (!m_described.contains(object.key()))
            m_names -= lengthOfName(object);
        m_described << object.key();
    }

    qsizetype m_budget;
    qsizetype m_room;
    /// What the names of all that is not described would take.
    qsizetype m_names = 0;
    qsizetype m_mostForNames = 0;
    QStringList m_lines;
    Keys m_described;
};

}

QString AIContextBuilder::schemaContext(const SchemaInfo &schema, const std::optional<TableInfo> &activeTable,
                                        const QString &question, const QString &conversation, DatabaseType databaseType,
                                        qsizetype budget)
{
    Objects objects = objectsOf(schema, databaseType);
    const Keys requested = requestedKeys(objects, question);
    const QString activeKey = activeTable ? activeTable->id() : QString();
    // A partitioned table stands for its partitions.
    objects.removeIf([&](const CatalogObject &object) {
        return object.table().partitionRoot && !requested.contains(object.key()) && object.key() != activeKey;
    });
    if (objects.isEmpty())
        return {};
    objects = inCatalogOrder(objects, requested, activeKey, conversation);
    Catalog catalog(budget);
    if (!requested.isEmpty())
        catalog.addRequested(objects.first(requested.size()));
    catalog.keepRoomForNames(objects);
    const auto active = std::ranges::find(objects, activeKey, &CatalogObject::key);
    if (active != objects.end())
        catalog.addActive(*active);
    catalog.addOthers(objects);
    catalog.nameTheRest(objects);
    return catalog.text();
}
