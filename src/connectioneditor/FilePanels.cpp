#include "connectioneditor/FilePanels.h"

#include "platform/files/Folders.h"
#include "ui/overlays/SavePanel.h"

namespace {

constexpr auto databaseFiles = "SQLite databases (*.sqlite *.db *.sqlite3 *.db3)";

QFileDialog *makePanel(QWidget *view, const QString &title, const QString &currentPath, const QString &filter)
{
    const QString folder = currentPath.isEmpty() ? QDir::homePath() : QFileInfo(expandTilde(currentPath)).path();
    return new PathPanel(view, title, folder, filter);
}

}

QFileDialog *makeOpenDatabasePanel(QWidget *view, const QString &currentPath)
{
    return makePanel(view, "Open SQLite Database", currentPath, databaseFiles);
}

QFileDialog *makeNewDatabasePanel(QWidget *view, const QString &currentPath)
{
    QFileDialog *panel = makePanel(view, "Create New SQLite Database", currentPath, databaseFiles);
    panel->setAcceptMode(QFileDialog::AcceptSave);
    // A file that exists is opened, never replaced.
    panel->setOption(QFileDialog::DontConfirmOverwrite);
    panel->selectFile("database.sqlite");
    return panel;
}

QString newDatabasePath(const QString &chosen)
{
    return QFile::exists(chosen) ? chosen : withExtension(chosen, { "sqlite", "db", "sqlite3", "db3" });
}

QFileDialog *makeKeyFilePanel(QWidget *view, const QString &currentPath)
{
    QFileDialog *panel = makePanel(view, "Choose SSH Key", currentPath, {});
    panel->setFilter(panel->filter() | QDir::Hidden);
    return panel;
}
