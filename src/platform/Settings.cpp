#include "platform/Settings.h"

#include "platform/Folders.h"
#include "platform/Log.h"

#include <QSettings>

static QSettings openFile() { return QSettings(configurationFolder() + "/settings.ini", QSettings::IniFormat); }

Settings::Settings() { reload(); }

void Settings::reload()
{
    const QSettings file = openFile();
    const std::lock_guard lock(m_mutex);
    m_values.clear();
    for (const QString &name : file.allKeys())
        m_values.insert(name, file.value(name));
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
    QSettings file = openFile();
    if (value.isValid())
        file.setValue(name, value);
    else
        file.remove(name);
    file.sync();
    if (file.status() != QSettings::NoError)
        logError("Settings", "Could not write " + file.fileName());
    emit changed(name);
}

Settings &settings()
{
    static Settings instance;
    return instance;
}
