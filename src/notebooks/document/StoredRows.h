#pragma once

#include "model/result/ResultRows.h"
#include "platform/json/Json.h"

#include <map>

class QIODevice;

// The rows of a notebook file pass no JSON tree: that would take many times their memory, and round their numbers.

/// Rows that are read before it is known how many columns they have.
class StoredRows {
public:
    void addNull() { m_valueEnds.push_back(m_bytes.size()); }
    void add(DatabaseValue::Kind kind, std::string_view text);
    void add(const DatabaseValue &value);
    void endRow() { m_rowEnds.push_back(m_valueEnds.size()); }

    /// With one value for each column: a short row is filled with NULL.
    std::shared_ptr<ResultRows> toResultRows(size_t columnCount) const;

private:
    std::string m_bytes;
    std::vector<size_t> m_valueEnds;
    std::vector<size_t> m_rowEnds;
};

struct NotebookJson {
    /// Its lists of rows are empty.
    Json outline;
    std::map<size_t, StoredRows> rowsByCell;
};

/// Throws JsonError.
NotebookJson parseWithRowsApart(const QByteArray &text);

/// What stands between the brackets of a result's "rows".
void writeRows(const ResultRows &rows, QIODevice &file);
