#pragma once

#include "model/sql/SQLLexer.h"

/// Servers count rows for other commands too, where the figure means something else.
inline bool changesRows(const SQLToken &command)
{
    return command.isAnyWord({ u"INSERT", u"UPDATE", u"DELETE", u"REPLACE", u"MERGE", u"COPY" });
}

/// Adds up the rows that the statements of a script change.
class ChangedRows {
public:
    /// For each statement, with its first word.
    void add(const SQLToken &command, std::optional<qint64> changed)
    {
        if (changed)
            m_sum = m_sum.value_or(0) + *changed;
        m_hasRolledBack |= command.isWord(u"ROLLBACK");
    }

    /// Nothing without a change, and after a rollback, which may have undone any part of them.
    std::optional<qint64> total() const { return m_hasRolledBack ? std::nullopt : m_sum; }

private:
    std::optional<qint64> m_sum;
    bool m_hasRolledBack = false;
};
