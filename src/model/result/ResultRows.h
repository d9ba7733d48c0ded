#pragma once

#include "model/engine/MemoryGuard.h"
#include "model/result/ColumnFormat.h"
#include "model/result/RowSource.h"

#include <cstring>
#include <memory>
#include <span>
#include <vector>

/// The rows of one result as the server sent them. Filled once, then read from any thread. A server may answer with fewer
/// rows or columns than it was asked for: the cells that are missing read as NULL.
class ResultRows {
public:
    /// A large store gives its memory back on a worker, so that dropping a result never holds up the window.
    static std::shared_ptr<ResultRows> create(std::vector<ColumnFormat> columns);
    ResultRows(const ResultRows &) = delete;
    ResultRows &operator=(const ResultRows &) = delete;

    /// One view for each column; a view whose data() is nullptr is NULL. Throws DatabaseError for a row of more than
    /// 2 GB and when memory runs out.
    void append(std::span<const std::string_view> cells);
    /// For columns of the format `tagged`: the cells' bytes one after the other, and where each ends. A cell without
    /// bytes is NULL.
    void appendTaggedRow(std::string_view bytes, std::span<const size_t> ends);
    void append(const QList<DatabaseValue> &values);

    qsizetype count() const { return qsizetype(m_rows.size()); }
    int columnCount() const { return int(m_columns.size()); }
    const ColumnFormat &format(int column) const { return m_columns[column]; }
    /// Only while nobody reads.
    void setFormat(int column, const ColumnFormat &format) { m_columns[column] = format; }

    /// Null where the table shows all that there is.
    const RowSource *source() const { return m_source.get(); }
    /// Only while nobody reads.
    void setSource(std::shared_ptr<const RowSource> source) { m_source = std::move(source); }

    bool isNull(qsizetype row, int column) const { return !has(row, column) || end(row, column) & nullMark; }
    std::string_view bytes(qsizetype row, int column) const
    {
        if (!has(row, column))
            return {};
        const char *cells = m_rows[row] + m_columns.size() * sizeof(End);
        return { cells + (column ? end(row, column - 1) & ~nullMark : 0), cells + (end(row, column) & ~nullMark) };
    }

    /// Decodes this cell.
    DatabaseValue value(qsizetype row, int column) const;
    QList<DatabaseValue> values(qsizetype row) const;
    /// Nothing for NULL and for cells that must be decoded.
    std::optional<VerbatimCell> verbatim(qsizetype row, int column) const
    {
        const auto read = isNull(row, column) ? nullptr : m_columns[column].verbatim;
        return read ? read(bytes(row, column)) : std::nullopt;
    }
    std::optional<PostGISGeometry> geometry(qsizetype row, int column) const;

private:
    // A row is one End for each cell, then the bytes of its cells.
    using End = quint32;
    static constexpr End nullMark = 0x8000'0000;

    explicit ResultRows(std::vector<ColumnFormat> columns) : m_columns(std::move(columns)) { }
    ~ResultRows();

    bool has(qsizetype row, int column) const { return row < count() && column < columnCount(); }
    End end(qsizetype row, int column) const
    {
        End value;
        std::memcpy(&value, m_rows[row] + column * sizeof(End), sizeof value);
        return value;
    }
    /// Room for a row with so many bytes in its cells.
    char *addRow(size_t cellBytes);

    std::vector<ColumnFormat> m_columns;
    std::shared_ptr<const RowSource> m_source;
    std::vector<const char *> m_rows;
    std::vector<std::span<char>> m_blocks;
    std::span<char> m_room;
    size_t m_mappedBytes = 0;
    MemoryGuard m_memoryGuard;
};
