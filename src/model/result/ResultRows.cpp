/*
 * Keeps the rows of a result in mapped blocks and decodes a cell only when it is asked for. Every
 * way of appending takes room from `addRow` and then fills it with the ends and the bytes. Blocks
 * never move, so the row pointers hold until the store is destroyed. Nothing here locks, hence
 * filling must be over before other threads read.
 */
#include "model/result/ResultRows.h"

#include "model/engine/DatabaseError.h"

#include <QThreadPool>
#include <sys/mman.h>

// Blocks are mapped, not allocated: the heap would keep the memory of a dropped result.
static constexpr size_t smallestBlock = 16 << 10;
static constexpr size_t largestBlock = 4 << 20;

std::shared_ptr<ResultRows> ResultRows::create(std::vector<ColumnFormat> columns)
{
    const auto release = [](ResultRows *rows) {
        // Beyond 16 MiB the store is deleted on the pool, otherwise, or without a pool, right
        // here. The destructor is private, so shared_ptr needs this deleter.
        QThreadPool *pool = rows->m_mappedBytes > 4 * largestBlock ? QThreadPool::globalInstance() : nullptr;
        if (pool)
            pool->start([rows] { delete rows; });
        else
            delete rows;
    };
    return { new ResultRows(std::move(columns)), release };
}

ResultRows::~ResultRows()
{
    for (const std::span<char> block : m_blocks)
        munmap(block.data(), block.size());
}

char *ResultRows::addRow(size_t cellBytes)
{
    // The top bit of an end marks NULL, so offsets have only 31 bits; a larger one would read as a
    // NULL.
    if (cellBytes >= nullMark)
        throw DatabaseError::queryFailed("A row of the result is larger than 2 GB.");
    const size_t size = m_columns.size() * sizeof(End) + cellBytes;
    if (size > m_room.size()) {
        // A new block is as large as all before it together: 16 KiB, 16 KiB, 32 KiB, 64 KiB, up to
        // 4 MiB. A row that is larger still gets a block of its own size. What was left of the
        // previous block stays unused.
        const size_t blockSize = std::max(size, std::clamp(m_mappedBytes, smallestBlock, largestBlock));
        m_memoryGuard.grow(blockSize, count());
        void *block = mmap(nullptr, blockSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (block == MAP_FAILED)
            throw DatabaseError::queryFailed("There is not enough memory for this result.");
        m_room = m_blocks.emplace_back(static_cast<char *>(block), blockSize);
        m_mappedBytes += blockSize;
    }
    // Rows follow each other without padding and may start at any address, which is why ends are
    // copied by memcpy and not accessed through an End pointer.
    char *row = m_room.data();
    m_room = m_room.subspan(size);
    m_rows.push_back(row);
    return row;
}

void ResultRows::append(std::span<const std::string_view> cells)
{
    size_t cellBytes = 0;
    for (const std::string_view cell : cells)
        cellBytes += cell.size();
    char *ends = addRow(cellBytes);
    // Readers look for the bytes behind one end per column, so `cells` must have exactly that many
    // views.
    char *bytes = ends + cells.size() * sizeof(End);
    End end = 0;
    for (const std::string_view cell : cells) {
        if (cell.data())
            std::memcpy(bytes + end, cell.data(), cell.size());
        end += End(cell.size());
        // "ab", NULL and "" give the ends 2, 2 with the mark, and 2. A NULL repeats the offset
        // because the next cell starts there.
        const End marked = cell.data() ? end : end | nullMark;
        ends = static_cast<char *>(mempcpy(ends, &marked, sizeof marked));
    }
}

void ResultRows::appendTaggedRow(std::string_view bytes, std::span<const size_t> ends)
{
    char *row = addRow(bytes.size());
    size_t previous = 0;
    for (const size_t end : ends) {
        // The ends 3, 3, 7 make the second cell NULL, since it adds no bytes.
        const End marked = end == std::exchange(previous, end) ? End(end) | nullMark : End(end);
        row = static_cast<char *>(mempcpy(row, &marked, sizeof marked));
    }
    std::ranges::copy(bytes, row);
}

void ResultRows::append(const QList<DatabaseValue> &values)
{
    std::string bytes;
    std::vector<size_t> ends;
    // Goes by the columns, not by the values: a short list is filled up with default values and a
    // long one is cut, so that each column gets its end.
    for (int column = 0; column < columnCount(); ++column) {
        appendTagged(bytes, values.value(column));
        ends.push_back(bytes.size());
    }
    appendTaggedRow(bytes, ends);
}

DatabaseValue ResultRows::value(qsizetype row, int column) const
{
    // `isNull` also covers rows and columns that do not exist, so it has to come before the access
    // to the format.
    return isNull(row, column) ? DatabaseValue() : m_columns[column].decode(bytes(row, column));
}

QList<DatabaseValue> ResultRows::values(qsizetype row) const
{
    QList<DatabaseValue> values;
    values.reserve(columnCount());
    for (int column = 0; column < columnCount(); ++column)
        values.append(value(row, column));
    return values;
}

std::optional<PostGISGeometry> ResultRows::geometry(qsizetype row, int column) const
{
    // The reader is fetched first because many formats may have none; NULL and a missing reader
    // both end as nothing.
    const auto read = isNull(row, column) ? nullptr : m_columns[column].geometry;
    return read ? read(bytes(row, column)) : std::nullopt;
}
