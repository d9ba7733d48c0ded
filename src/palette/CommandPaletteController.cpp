#include "palette/CommandPaletteController.h"

#include "platform/text/FullNameFirst.h"

#include <numeric>

namespace {

using Category = CommandPaletteCategory;

constexpr int mostRecentItems = 7;
constexpr int mostPerCategory = 3;

std::optional<Category> categoryNamedBy(const QString &query)
{
    for (const Category category : allCases<Category>()) {
        if (!query.isEmpty() && query.first(1) == prefixOf(category))
            return category;
    }
    return std::nullopt;
}

bool isInWord(char16_t character) { return QChar::isLetterOrNumber(character); }

/// Searching these is several times faster than searching a QString as short as a title.
std::u16string_view unitsOf(const QString &text) { return { QStringView(text).utf16(), size_t(text.size()) }; }

bool beginsWord(std::u16string_view title, std::u16string_view query)
{
    for (size_t at = title.find(query); at != title.npos; at = title.find(query, at + 1)) {
        if (at == 0 || !isInWord(title[at - 1]))
            return std::ranges::all_of(query, isInWord);
    }
    return false;
}

}

std::optional<double> CommandPaletteController::matchScore(const QString &title, const QString &query)
{
    const size_t first = unitsOf(title).find(unitsOf(query));
    if (first == std::u16string_view::npos)
        return std::nullopt;
    return (title == query ? 2 : 1) + (first == 0 ? 0.3 : 0) + (beginsWord(unitsOf(title), unitsOf(query)) ? 0.5 : 0);
}

void CommandPaletteController::setItems(QList<CommandPaletteItem> items)
{
    m_items = std::move(items);
    m_keys.clear();
    for (const CommandPaletteItem &item : std::as_const(m_items))
        m_keys.append({ item.title.toLower(), m_frecency.score(item.id) });
    refilter();
}

void CommandPaletteController::setSearchText(const QString &text)
{
    m_searchText = text;
    const QString query = text.trimmed();
    m_selectedCategory = categoryNamedBy(query).value_or(query.isEmpty() ? Category::all : m_selectedCategory);
    refilter();
}

void CommandPaletteController::setSelectedCategory(Category category)
{
    m_selectedCategory = category;
    refilter();
}

void CommandPaletteController::refilter()
{
    const QString text = m_searchText.trimmed();
    const std::optional<Category> named = categoryNamedBy(text);
    const Category category = named.value_or(m_selectedCategory);
    const QString typed = named ? text.sliced(1).trimmed() : text;
    const QString query = typed.toLower();

    m_ranking.clear();
    for (int item = 0; item < m_items.size(); ++item) {
        if (category != Category::all && m_items.at(item).category != category)
            continue;
        const SearchKey &key = m_keys.at(item);
        if (const std::optional<double> match = query.isEmpty() ? 1 : matchScore(key.title, query))
            m_ranking.append({ item, *match * key.frecency });
    }
    std::ranges::stable_sort(m_ranking, std::greater(), &Ranked::score);
    putFullNameFirst(m_ranking, typed, [this](const Ranked &ranked) { return m_items.at(ranked.item).title; });
    if (text.isEmpty())
        m_ranking.resize(std::min(count(), mostRecentItems));
    else if (category == Category::all)
        capPerCategory(mostPerCategory);
    m_selectedIndex = 0;
}

void CommandPaletteController::capPerCategory(int limit)
{
    std::array<int, rawValues(Category()).size()> seen {};
    QList<Ranked> kept;
    for (const Ranked &ranked : std::as_const(m_ranking)) {
        if (++seen[size_t(m_items.at(ranked.item).category)] <= limit)
            kept << ranked;
    }
    m_ranking = kept;
}

QList<CommandPaletteController::Section> CommandPaletteController::sections() const
{
    const bool isBlank = m_searchText.trimmed().isEmpty();
    if (isBlank || m_selectedCategory != Category::all) {
        QList<int> positions(count());
        std::iota(positions.begin(), positions.end(), 0);
        return { { isBlank ? Category::all : m_selectedCategory, positions } };
    }
    QList<Section> sections;
    for (const Category category : allCases<Category>()) {
        Section section { category };
        for (int position = 0; position < count(); ++position) {
            if (itemAt(position).category == category)
                section.positions << position;
        }
        if (!section.positions.isEmpty())
            sections << section;
    }
    return sections;
}

void CommandPaletteController::moveSelection(int delta)
{
    QList<int> listed;
    for (const Section &section : sections())
        listed << section.positions;
    if (!listed.isEmpty())
        m_selectedIndex = listed[((listed.indexOf(m_selectedIndex) + delta) % count() + count()) % count()];
}

void CommandPaletteController::runItem(int position)
{
    if (position < 0 || position >= count())
        return;
    if (const QString &id = itemAt(position).id; !id.isEmpty())
        m_frecency.recordUse(id);
    itemAt(position).action();
}
