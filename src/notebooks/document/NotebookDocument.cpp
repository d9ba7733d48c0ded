#include "notebooks/document/NotebookDocument.h"

#include "platform/UUID.h"

static QString firstTextOf(CellType type)
{
    switch (type) {
    case CellType::sql: return "SELECT * FROM ";
    case CellType::markdown: return "## Notes\n\n";
    case CellType::mongoShell: return "db.\n";
    }
    Q_UNREACHABLE();
}

NotebookCell NotebookCell::make(CellType type) { return { freshId(), type, firstTextOf(type) }; }

QString NotebookCell::freshId() { return uuidText(QUuid::createUuid()); }

qsizetype NotebookDocument::indexOf(const QString &cellId) const
{
    const auto found = std::ranges::find(cells, cellId, &NotebookCell::id);
    return found == cells.end() ? -1 : found - cells.begin();
}

QString notebookDateText(Timestamp time) { return iso8601Text(std::chrono::floor<std::chrono::seconds>(time)); }
