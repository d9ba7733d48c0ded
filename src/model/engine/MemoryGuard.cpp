#include "model/engine/MemoryGuard.h"

#include "model/engine/DatabaseError.h"
#include "platform/AvailableMemory.h"
#include "platform/text/CountText.h"

/// For the rest of the program, and for what arrives until the next check.
static constexpr qint64 reserve = 128 << 20;
/// The list of the rows doubles in one step, and a grid needs lists of its own to sort them.
static constexpr qint64 reserveForEachRow = 32;

bool MemoryGuard::hasRoomFor(qint64 bytes) { return availableMemory() >= reserve + bytes; }

void MemoryGuard::check(qsizetype rowCount)
{
    if (!hasRoomFor(qint64(std::exchange(m_bytesSinceCheck, 0)) + rowCount * reserveForEachRow)) {
        throw DatabaseError::queryFailed("There is not enough memory for this result. The statement was stopped after "
                                         + counted(rowCount, "row") + ". Ask for fewer rows or columns.");
    }
}
