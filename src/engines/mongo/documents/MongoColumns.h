#pragma once

#include "engines/mongo/documents/MongoBSONDocument.h"

#include <QStringList>
#include <unordered_map>
#include <vector>

/// The columns that documents make: their top-level field names in the order of first appearance, "_id" in front.
class MongoColumns {
public:
    /// The documents must outlive it.
    explicit MongoColumns(const MongoDocuments &documents);

    const QStringList &columnNames() const { return m_names; }

    /// Calls `visit(column, iterator)` for the fields of one of the documents, in one pass. Of several fields with one
    /// name the first counts.
    template <typename Visit> void forEachCell(const MongoBSONDocument &document, Visit visit) const
    {
        std::vector<bool> isVisited(m_names.size());
        document.forEachField([&](std::string_view name, const bson_iter_t &field) {
            const int column = m_positions.at(name);
            if (!isVisited[column])
                visit(column, field);
            isVisited[column] = true;
        });
    }

private:
    void add(std::string_view name);

    QStringList m_names;
    std::unordered_map<std::string_view, int> m_positions;
};
