#include "notebooks/document/NotebookDocument.h"

#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/shell/MongoShellParser.h"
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

bool NotebookCell::isCutByEngine() const
{
    if (type != CellType::mongoShell)
        return false;
    try {
        // What ran before the text was changed may well have been a `find` without a limit.
        const MongoRequest request
            = isStale() ? MongoRequest { MongoRequest::Find {}, {} } : MongoShellParser::parse(source);
        return MongoEngine::hasCutRows(request, result->rowCount);
    } catch (const MongoShellParserError &) {
        return false;
    }
}

QString NotebookCell::runText() const
{
    return "Run " + notebookDateText(result->executedAt) + " on "
        + result->connection.value_or("an unknown connection");
}

QString NotebookCell::countsText() const { return (isCutByEngine() ? "first " : "") + result->counts().text(); }

qsizetype NotebookDocument::indexOf(const QString &cellId) const
{
    const auto found = std::ranges::find(cells, cellId, &NotebookCell::id);
    return found == cells.end() ? -1 : found - cells.begin();
}

QString notebookDateText(Timestamp time) { return iso8601Text(std::chrono::floor<std::chrono::seconds>(time)); }

QStringList NotebookDocument::sources() const
{
    QStringList names;
    for (const NotebookCell &cell : cells) {
        if (cell.result)
            names << cell.result->connection.value_or("not known");
    }
    if (names.isEmpty() && connection)
        names << connection->source.value_or(connection->id);
    names.removeDuplicates();
    return names;
}
