#include "ai/service/context/AIContextBuilder.h"
#include "ai/service/context/CatalogObject.h"
#include "platform/text/Characters.h"

#include <QRegularExpression>
#include <QSet>

namespace {

using Objects = QList<CatalogObject>;
using Keys = QSet<QString>;

/// Held back for the line that counts what was left out.
constexpr qsizetype roomForClosingNote = 64;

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

/// A bare name asks for the objects of that name in all schemas, unless the prompt also has it with a schema.
Keys requestedKeys(const Objects &objects, const QString &prompt)
{
    static const QRegularExpression boundary(R"([^\p{L}\p{M}\p{N}_]+)");
    const QString text = prompt.toLower();
    const QStringList words = text.split(boundary, Qt::SkipEmptyParts);
    Keys bareNames(words.begin(), words.end());
    Keys keys;
    for (const CatalogObject &object : objects) {
        if (containsWholeWord(text, object.key().toLower()) || containsWholeWord(text, object.quotedName().toLower())) {
            keys << object.key();
            bareNames.remove(object.table().name.toLower());
        }
    }
    for (const CatalogObject &object : objects) {
        if (bareNames.contains(object.table().name.toLower()))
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

class Catalog {
public:
    explicit Catalog(qsizetype budget) : m_budget(budget) { }

    /// Where they do not all fit, each gets an equal share of the room.
    void addRequested(const Objects &objects)
    {
        add("Requested schema objects:");
        qsizetype needed = m_used;
        for (const CatalogObject &object : objects) {
            const auto detail = object.detail(limit() - needed - 1);
            needed += detail ? characterCount(*detail) + 1 : limit() + 1;
        }
        for (qsizetype index = 0; index < objects.size(); ++index) {
            const qsizetype share = needed <= limit() ? limit() : roomAfterBreak() / (objects.size() - index);
            const auto detail = objects[index].detail(share);
            const auto line = detail ? detail : objects[index].reducedDetail(share);
            const bool isAdded = line && add(*line);
            if (isAdded)
                m_included << objects[index].key();
            m_omitted += !isAdded || !detail;
        }
    }

    void addActive(const CatalogObject &object)
    {
        const auto details = object.fullDetails(std::min(m_budget / 3, roomAfterBreak()));
        if (details && add("Active table details:\n" + *details))
            m_included << object.key();
    }

    void addOthers(const Objects &objects)
    {
        add("Schema catalog (requested, active, and related objects first):");
        for (const CatalogObject &object : objects) {
            if (m_included.contains(object.key()))
                continue;
            const auto detail = object.detail(room());
            add(detail ? *detail : object.signature() + " (details omitted)");
            m_omitted += !detail;
        }
    }

    QString text() const
    {
        QStringList lines = m_lines;
        if (m_omitted > 0)
            lines << QString("… %1 schema objects omitted or reduced to fit context limit.").arg(m_omitted);
        return lines.join('\n');
    }

private:
    qsizetype limit() const { return m_budget - roomForClosingNote; }
    qsizetype roomAfterBreak() const { return std::max<qsizetype>(limit() - m_used - 1, 0); }
    qsizetype room() const { return m_lines.isEmpty() ? limit() : roomAfterBreak(); }

    bool add(const QString &line)
    {
        const qsizetype length = characterCount(line);
        if (length > room())
            return false;
        m_used += length + !m_lines.isEmpty();
        m_lines << line;
        return true;
    }

    qsizetype m_budget;
    QStringList m_lines;
    qsizetype m_used = 0;
    Keys m_included;
    int m_omitted = 0;
};

}

QString AIContextBuilder::schemaContext(const SchemaInfo &schema, const std::optional<TableInfo> &activeTable,
                                        const QString &prompt, DatabaseType databaseType, qsizetype budget)
{
    Objects objects = objectsOf(schema, databaseType);
    if (budget <= 0 || objects.isEmpty())
        return {};
    const Keys requested = requestedKeys(objects, prompt);
    const QString activeKey = activeTable ? activeTable->id() : QString();
    const auto isRequested = [&requested](const CatalogObject &object) { return requested.contains(object.key()); };
    const auto findActive = [&] { return std::ranges::find(objects, activeKey, &CatalogObject::key); };

    if (budget <= roomForClosingNote) {
        const auto chosen = requested.isEmpty() ? findActive() : std::ranges::find_if(objects, isRequested);
        return firstCharacters((chosen == objects.end() ? objects.first() : *chosen).signature(), budget);
    }

    objects = inCatalogOrder(objects, requested, activeKey);
    Catalog catalog(budget);
    if (!requested.isEmpty())
        catalog.addRequested(objects.first(std::ranges::count_if(objects, isRequested)));
    if (const auto active = findActive(); active != objects.end())
        catalog.addActive(*active);
    catalog.addOthers(objects);
    return catalog.text();
}
