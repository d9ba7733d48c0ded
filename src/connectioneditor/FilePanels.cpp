#include "connectioneditor/FilePanels.h"

#include "platform/files/Folders.h"
#include "ui/overlays/SavePanel.h"

#include <QFileDialog>

namespace {

constexpr auto databaseFiles = "SQLite databases (*.sqlite *.db *.sqlite3 *.db3)";

QFileDialog *makePanel(QWidget *view, const QString &title, const QString &currentPath, const QString &filter)
{
    const QString folder = currentPath.isEmpty() ? QDir::homePath() : QFileInfo(expandTilde(currentPath)).path();
    auto *panel = new QFileDialog(view, title, folder, filter);
    panel->setAttribute(Qt::WA_DeleteOnClose);
    panel->setFileMode(QFileDialog::ExistingFile);
    return panel;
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
    panel->setFileMode(QFileDialog::AnyFile);
    // A file that exists is opened, never replaced.
    panel->setOption(QFileDialog::DontConfirmOverwrite);
    panel->setDefaultSuffix("sqlite");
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
