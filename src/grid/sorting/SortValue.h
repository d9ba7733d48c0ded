#pragma once

#include "model/result/QueryResult.h"

#include <compare>
#include <deque>
#include <span>

/// A cell made ready for many comparisons, most of which `prefix` decides.
struct SortValue {
    /// A column of SQLite or MongoDB can hold all of them.
    enum class Rank : quint8 { number, boolean, date, text, data, null };

    quint64 prefix = 0;
    /// Decides between equal prefixes; empty where the prefix is all there is to know.
    std::string_view whole;
    quint32 row = 0;
    Rank rank = Rank::null;

    bool isNull() const { return rank == Rank::null; }

    std::weak_ordering compare(const SortValue &other) const
    {
        if (rank != other.rank)
            return rank <=> other.rank;
        if (prefix != other.prefix || (whole.empty() && other.whole.empty()))
            return prefix <=> other.prefix;
        return compareWhole(other);
    }

private:
    std::weak_ordering compareWhole(const SortValue &other) const;
};

/// Texts that all begin alike, as addresses and paths do, get their prefix from where they begin to differ.
void skipSharedBeginning(std::span<SortValue> values);

/// Reads the cells of one column. Its values are valid for as long as it and the rows live.
class SortValueReader {
public:
    SortValueReader(const ResultRows &rows, const ColumnInfo &column);

    SortValue read(quint32 row);

private:
    SortValue ofText(quint32 row, DatabaseValue::Kind kind, std::string_view text) const;

    const ResultRows *m_rows;
    int m_column;
    /// "NaN" and the infinities arrive as text, and so do MongoDB's decimals.
    bool m_textsAreNumbers;
    std::deque<std::string> m_decoded;
};
