#include "grid/export/ResultCommands.h"

#include "grid/DataGridViewController.h"
#include "ui/Commands.h"

static DataGridViewController *shownGrid(const QWidget *view)
{
    for (DataGridViewController *grid : view->findChildren<DataGridViewController *>()) {
        if (grid->isVisibleTo(view) && grid->queryResult())
            return grid;
    }
    return nullptr;
}

void handleResultCommands(QWidget *view)
{
    const auto showsResult = [view] { return shownGrid(view) != nullptr; };
    handleCommand(view, Command::exportResults, [view] { shownGrid(view)->showExportPanel(); }, showsResult);
    handleCopyCommands(view);
}

std::optional<std::stop_token> endOfExportFrom(const QWidget *view)
{
    for (const DataGridViewController *grid : view->findChildren<DataGridViewController *>()) {
        if (const auto end = grid->endOfExport())
            return end;
    }
    return std::nullopt;
}

void handleCopyCommands(QWidget *view)
{
    const auto showsResult = [view] { return shownGrid(view) != nullptr; };
    for (const auto &[command, format] : { std::pair { Command::copyCSV, ExportFormat::csv },
                                           { Command::copyJSON, ExportFormat::json },
                                           { Command::copySQL, ExportFormat::sql },
                                           { Command::copyTSV, ExportFormat::tsv } })
        handleCommand(view, command, [view, format] { shownGrid(view)->copyResults(format); }, showsResult);
}
