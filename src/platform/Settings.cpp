#include "platform/Settings.h"

#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"
#include "platform/SettingsFailure.h"

#include <QDataStream>
#include <QDir>
#include <QSettings>

// One "name=value" for each line. QSettings does not write it, because on a full disk it leaves its file empty.
namespace {

/// Before a value that is no text, number or truth value.
constexpr char binaryMark = '@';
constexpr auto binaryVersion = QDataStream::Qt_6_4;

QString filePath() { return configurationFolder() + "/settings.ini"; }

QByteArray encodedText(const QString &text) { return text.toUtf8().toPercentEncoding("/:,"); }

QString decodedText(const QByteArray &bytes) { return QByteArray::fromPercentEncoding(bytes.trimmed()); }

QByteArray encodedValue(const QVariant &value)
{
    constexpr std::array plainTypes { QMetaType::QString, QMetaType::Bool, QMetaType::Int, QMetaType::Double };
    if (std::ranges::count(plainTypes, value.typeId()))
        return encodedText(value.toString());
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setVersion(binaryVersion);
    stream << value;
    return binaryMark + bytes.toBase64();
}

QVariant decodedValue(const QByteArray &text)
{
    if (!text.startsWith(binaryMark))
        return decodedText(text);
    QDataStream stream(QByteArray::fromBase64(text.sliced(1)));
    stream.setVersion(binaryVersion);
    QVariant value;
    stream >> value;
    return value;
}

struct LoadedValues {
    QVariantHash values;
    /// There is more in the file.
    bool isIncomplete = false;
};

/// Earlier versions had QSettings write the file. It begins with a section's name, and spells values in its own way.
LoadedValues loadEarlierValues()
{
    const QSettings file(filePath(), QSettings::IniFormat);
    LoadedValues loaded;
    for (const QString &name : file.allKeys())
        loaded.values.insert(name, file.value(name));
    loaded.isIncomplete = file.status() != QSettings::NoError;
    return loaded;
}

LoadedValues loadValues()
try {
    const QByteArray content = readFile(filePath()).value_or("");
    if (content.startsWith('['))
        return loadEarlierValues();
    LoadedValues loaded;
    for (const QByteArray &line : content.split('\n')) {
        if (const qsizetype equals = line.indexOf('='); equals > 0 && !line.contains('\0'))
            loaded.values.insert(decodedText(line.first(equals)), decodedValue(line.sliced(equals + 1)));
        else if (!line.trimmed().isEmpty() && !line.startsWith('#') && !line.startsWith(';'))
            loaded.isIncomplete = true;
    }
    if (loaded.isIncomplete)
        logError("Settings", "settings.ini is damaged");
    return loaded;
} catch (const FileError &error) {
    logError("Settings", error.message());
    return { .isIncomplete = true };
}

void saveValues(const QVariantHash &values, bool &isFileUnreadable)
try {
    if (isFileUnreadable)
        keepUnreadableFileAside(filePath());
    isFileUnreadable = false;
    QByteArrayList lines;
    for (const auto &[name, value] : values.asKeyValueRange()) {
        if (value.isValid())
            lines << encodedText(name) + '=' + encodedValue(value) + '\n';
    }
    std::ranges::sort(lines);
    QDir().mkpath(configurationFolder());
    writeFileAtomically(filePath(), lines.join());
} catch (const FileError &error) {
    logError("Settings", error.message());
    notifications().post(brindleSettingsSaveFailed, error.message());
}

}

Settings::Settings() { reload(); }

void Settings::reload()
{
    const std::lock_guard lock(m_mutex);
    const LoadedValues loaded = loadValues();
    m_values = loaded.values;
    m_isFileUnreadable = loaded.isIncomplete;
}

QVariant Settings::read(const QString &name) const
{
    const std::lock_guard lock(m_mutex);
    return m_values.value(name);
}

void Settings::write(const QString &name, const QVariant &value)
{
    {
        const std::lock_guard lock(m_mutex);
        if (m_values.value(name) == value)
            return;
        m_values.insert(name, value);
    }
    saveValues(m_values, m_isFileUnreadable);
    emit changed(name);
}

Settings &settings()
{
    static Settings instance;
    return instance;
}
