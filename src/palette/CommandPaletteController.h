#pragma once

#include "palette/CommandPaletteItem.h"
#include "palette/Frecency.h"

/// What the palette lists for a search, and which of it is highlighted. A position is a place in the ranking.
class CommandPaletteController {
public:
    struct Section {
        CommandPaletteCategory category;
        QList<int> positions;
    };

    // Each of these three ranks anew and highlights the best item. Equal ones keep the order of `items`.
    void setItems(QList<CommandPaletteItem> items);
    /// A prefix chooses its category, and an emptied text chooses all.
    void setSearchText(const QString &text);
    void setSelectedCategory(CommandPaletteCategory category);

    const QString &searchText() const { return m_searchText; }
    CommandPaletteCategory selectedCategory() const { return m_selectedCategory; }

    int count() const { return int(m_ranking.size()); }
    const CommandPaletteItem &itemAt(int position) const { return m_items[m_ranking[position].item]; }
    /// Together they hold every position.
    QList<Section> sections() const;

    int selectedIndex() const { return m_selectedIndex; }
    /// By rows as the sections list them, not by rank. Goes round at the ends.
    void moveSelection(int delta);
    /// Records the use first. Does nothing for a position that is not listed.
    void runItem(int position);

    /// How well a title matches, before its uses count; nothing when it does not. Both are in lower case.
    static std::optional<double> matchScore(const QString &title, const QString &query);

private:
    struct Ranked {
        int item;
        double score;
    };
    /// What need not be worked out at each key.
    struct SearchKey {
        QString title;
        double frecency;
    };

    void refilter();
    void capPerCategory(int limit);

    Frecency m_frecency;
    QList<CommandPaletteItem> m_items;
    QList<SearchKey> m_keys;
    QList<Ranked> m_ranking;
    QString m_searchText;
    CommandPaletteCategory m_selectedCategory = CommandPaletteCategory::all;
    int m_selectedIndex = 0;
};
