#include "model/engine/MemoryGuard.h"

#include "model/engine/DatabaseError.h"
#include "platform/AvailableMemory.h"
#include "platform/text/CountText.h"

/// For the rest of the program, and for what arrives until the next check.
static constexpr qint64 reserve = 128 << 20;
/// The list of the rows doubles in one step, and a grid needs lists of its own to sort them.
static constexpr qint64 reserveForEachRow = 32;

void MemoryGuard::check(qsizetype rowCount)
{
    const qint64 needed = qint64(std::exchange(m_bytesSinceCheck, 0)) + reserve + rowCount * reserveForEachRow;
    if (availableMemory() < needed) {
        throw DatabaseError::queryFailed("There is not enough memory for this result. The statement was stopped after "
                                         + counted(rowCount, "row") + ". Ask for fewer rows or columns.");
    }
}
