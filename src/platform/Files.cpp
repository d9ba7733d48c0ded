#include "platform/Files.h"

#include <QFileInfo>
#include <QSaveFile>
#include <filesystem>

std::optional<QByteArray> readFile(const QString &path)
{
    QFile file(path);
    if (!file.exists())
        return std::nullopt;
    const QByteArray content = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    if (file.error() != QFile::NoError)
        throw FileError(QString("Could not read %1: %2").arg(path, file.errorString()));
    return content;
}

void writeFileAtomically(const QString &path, const QByteArray &content)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size() || !file.commit())
        throw FileError(QString("Could not write %1: %2").arg(path, file.errorString()));
}

void keepUnreadableFileAside(const QString &path)
{
    QFile file(path);
    if (!file.exists())
        return;
    QString aside = path + ".unreadable";
    for (int number = 2; QFileInfo::exists(aside); ++number)
        aside = path + ".unreadable-" + QString::number(number);
    if (!file.rename(aside))
        throw FileError(QString("Could not move %1 aside: %2").arg(path, file.errorString()));
}

void removeTemporaryItem(const QString &path)
{
    std::error_code ignored;
    std::filesystem::remove_all(QFile::encodeName(path).toStdString(), ignored);
}
