#include "palette/Frecency.h"

#include "platform/Settings.h"
#include "platform/json/Json.h"

#include <cmath>

static const SettingKey<QByteArray> storedUses { "commandPaletteFrecency" };
static constexpr std::chrono::days remembered(90);
static constexpr std::chrono::days fadingTime(7);

Frecency::Frecency(Timestamp now) : m_now(now)
{
    try {
        const Json stored = parseJson(settings().value(storedUses));
        for (const auto &[id, use] : stored.items()) {
            const Entry entry { use.at("useCount").get<qint64>(), use.at("lastUsed").get<Timestamp>() };
            if (entry.lastUsed > now - remembered && entry.useCount > 0)
                m_entries.insert(QString::fromStdString(id), entry);
        }
    } catch (const std::exception &) {
        m_entries.clear();
    }
}

double Frecency::score(const QString &id) const
{
    const auto entry = m_entries.find(id);
    if (entry == m_entries.end())
        return 1;
    // The clock may have been set back.
    const std::chrono::duration<double> age = m_now - std::min(entry->lastUsed, m_now);
    return 1 + double(entry->useCount) * std::exp(-age / fadingTime);
}

void Frecency::recordUse(const QString &id)
{
    m_entries[id] = { m_entries.value(id).useCount + 1, m_now };
    Json stored = Json::object();
    for (const auto &[usedId, entry] : m_entries.asKeyValueRange())
        stored[usedId.toStdString()] = { { "useCount", entry.useCount }, { "lastUsed", entry.lastUsed } };
    settings().setValue(storedUses, jsonBytes(stored));
}
