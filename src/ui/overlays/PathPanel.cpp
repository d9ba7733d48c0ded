#include "ui/overlays/PathPanel.h"

#include "platform/files/Folders.h"
#include "ui/overlays/Alerts.h"

#include <QFileSystemModel>
#include <QLineEdit>
#include <QListView>

PathPanel::PathPanel(QWidget *view, const QString &title, const QString &folder, const QString &filter)
    : QFileDialog(view, title, folder, filter)
{
    setOption(DontUseNativeDialog); // it would not come through `accept`
    setAttribute(Qt::WA_DeleteOnClose);
}

QString PathPanel::path() const
{
    const QString typed = findChild<QLineEdit *>("fileNameEdit")->text();
    // Of a path to a file that exists, the field keeps only the name when the keyboard is elsewhere, as on "Save". Of a
    // folder that is chosen it says nothing.
    for (const QModelIndex &selected : findChild<QListView *>("listView")->selectionModel()->selectedRows()) {
        const QString path = selected.data(QFileSystemModel::FilePathRole).toString();
        if (selected.data() == typed || QFileInfo(path).isDir())
            return path;
    }
    return directory().absoluteFilePath(expandTilde(typed));
}

void PathPanel::accept()
{
    const QFileInfo file(path());
    if (file.isDir())
        setDirectory(file.filePath());
    else if (acceptMode() == AcceptOpen && !file.exists())
        showAlert(this, "File Not Found", "There is no file “" + file.filePath() + "”.");
    else
        choose();
}

void PathPanel::choose()
{
    emit filesSelected({ path() });
    emit fileSelected(path());
    QDialog::accept();
}
