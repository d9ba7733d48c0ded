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

bool isExportingFrom(const QWidget *view)
{
    return std::ranges::any_of(view->findChildren<DataGridViewController *>(), &DataGridViewController::isExporting);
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
