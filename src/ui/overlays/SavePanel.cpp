#include "ui/overlays/SavePanel.h"

#include "platform/waiting/Await.h"
#include "platform/files/Folders.h"
#include "platform/Settings.h"
#include "ui/overlays/Alerts.h"

#include <QLineEdit>
#include <QStandardPaths>

static const SettingKey<QString> lastSaveFolder { "lastSaveFolder" };

static QString proposedFolder()
{
    for (const QString &folder :
         { settings().value(lastSaveFolder), QStandardPaths::writableLocation(QStandardPaths::DownloadLocation) }) {
        if (QFileInfo(folder).isDir())
            return folder;
    }
    return QDir::homePath();
}

QString withExtension(const QString &name, const QStringList &extensions)
{
    const auto isEnding = [&](const QString &extension) { return name.endsWith('.' + extension, Qt::CaseInsensitive); };
    return std::ranges::any_of(extensions, isEnding) ? name : name + '.' + extensions.first();
}

SavePanel::SavePanel(QWidget *view, const QString &title) : PathPanel(view, title, proposedFolder())
{
    setOption(DontConfirmOverwrite); // its own question would run an event loop inside the program's
    setAcceptMode(AcceptSave);
    connect(this, &QFileDialog::fileSelected, [](const QString &path) {
        if (!path.startsWith(applicationSupportFolder() + '/')) // no place for the next export
            settings().setValue(lastSaveFolder, QFileInfo(path).path());
    });
}

void SavePanel::setFileType(const QString &name, const QString &extension)
{
    setNameFilter(QString("%1 files (*.%2)").arg(name, extension));
    setDefaultSuffix(extension);
}

QFuture<QString> SavePanel::askForPath()
{
    return openAndAwait(this).then([this](int code) { return code == Accepted ? path() : QString(); });
}

void SavePanel::accept()
{
    auto *name = findChild<QLineEdit *>("fileNameEdit");
    if (QFileInfo(path()).isDir())
        return PathPanel::accept();
    name->setText(withExtension(name->text(), { defaultSuffix() }));
    const QFileInfo file(path());
    file.exists() ? launch(chooseIfReplacing(file.fileName())) : choose();
}

QCoro::Task<> SavePanel::chooseIfReplacing(QString name)
{
    const QString explanation = "A file of this name already exists. What it holds now will be lost.";
    const StillSo isStillSo = whileSame([this] { return path(); });
    if (co_await awaitFor(this, confirmDestructive(this, "Replace “" + name + "”?", explanation, "Replace", isStillSo)))
        choose();
}
