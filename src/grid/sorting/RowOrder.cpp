#include "grid/sorting/RowOrder.h"

#include "grid/sorting/SortValue.h"
#include "platform/waiting/Stopping.h"

#include <cmath>
#include <numeric>

namespace {

/// Sorts by the first key, then each run of equal values by the keys after it: a further key costs nothing unless
/// it decides something.
class Sorter {
public:
    Sorter(const ResultRows &rows, const QList<SortKey> &keys, WorkProgress &progress)
        : m_progress(progress),
          m_expectedSteps(rows.count() * (1 + std::log2(rows.count() + 1)))
    {
        for (const SortKey &key : keys)
            m_levels.push_back({ SortValueReader(rows, key.column), key.direction == SortDirection::descending });
    }

    void sort(std::span<quint32> rows, size_t depth = 0)
    {
        if (rows.size() < 2 || depth == m_levels.size())
            return;
        Level &level = m_levels[depth];
        std::vector<SortValue> values;
        values.reserve(rows.size());
        for (const quint32 row : rows) {
            step();
            values.push_back(level.reader.read(row));
        }
        skipSharedBeginning(values);

        std::ranges::stable_sort(values, [&](const SortValue &left, const SortValue &right) {
            step();
            const bool isTurned = level.isDescending && !left.isNull() && !right.isNull();
            return isTurned ? left.compare(right) > 0 : left.compare(right) < 0;
        });
        std::ranges::transform(values, rows.begin(), &SortValue::row);

        if (depth + 1 == m_levels.size())
            return;
        for (size_t begin = 0, end = 1; begin < values.size(); ++end) {
            if (end == values.size() || values[begin].compare(values[end]) != 0) {
                sort(rows.subspan(begin, end - begin), depth + 1);
                begin = end;
            }
        }
    }

private:
    struct Level {
        SortValueReader reader;
        bool isDescending;
    };

    void step()
    {
        throwIfStopped(m_progress.stop);
        if (++m_steps % 4096 == 0)
            m_progress.fraction = std::min(m_steps / m_expectedSteps, 0.99);
    }

    WorkProgress &m_progress;
    double m_expectedSteps;
    std::vector<Level> m_levels;
    quint64 m_steps = 0;
};

}

RowOrder RowOrder::sorted(const ResultRows &rows, const QList<SortKey> &keys, WorkProgress &progress)
{
    std::vector<quint32> index(rows.count());
    std::iota(index.begin(), index.end(), 0);
    Sorter(rows, keys, progress).sort(index);

    RowOrder order;
    order.m_rows = std::make_shared<const std::vector<quint32>>(std::move(index));
    return order;
}

qsizetype RowOrder::positionOf(qsizetype row) const
{
    if (!m_rows || row >= std::ssize(*m_rows))
        return row;
    return std::ranges::find(*m_rows, quint32(row)) - m_rows->begin();
}
