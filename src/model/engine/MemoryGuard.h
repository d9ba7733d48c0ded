#pragma once

#include <QtGlobal>

/// Ends the reading of a result while memory is left. The kernel refuses no request for more: it ends the program.
class MemoryGuard {
public:
    /// Before a result of so many rows grows by so many bytes. Throws DatabaseError when there is no room for them.
    void grow(size_t bytes, qsizetype rowCount)
    {
        m_bytesSinceCheck += bytes;
        if (m_bytesSinceCheck >= bytesBetweenChecks)
            check(rowCount);
    }

    /// Whether so many bytes more would leave enough for the rest of the program.
    static bool hasRoomFor(qint64 bytes);

private:
    static constexpr size_t bytesBetweenChecks = 8 << 20;

    void check(qsizetype rowCount);

    size_t m_bytesSinceCheck = 0;
};
