#include "tabs/TabPersistence.h"

#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/UUID.h"

#include <QFile>
#include <unistd.h>

namespace {

constexpr int formatVersion = 1;

template <typename Predicate> TabSet without(TabSet set, Predicate isLeftOut)
{
    set.tabs.removeIf(isLeftOut);
    if (!set.activeTab())
        set.activeTabId = set.tabs.isEmpty() ? std::nullopt : std::optional(set.tabs.constFirst().id);
    return set;
}

Json envelope(const TabRegistry &registry)
{
    const auto endsWithProgram = [](const TabModel &tab) { return tab.isPreview || !tab.kind.isPersistable(); };
    Json sets = Json::object();
    for (const auto &[connectionId, set] : registry.sets.asKeyValueRange())
        sets[uuidText(connectionId).toStdString()] = without(set, endsWithProgram);
    Json json { { "version", formatVersion }, { "sets", std::move(sets) } };
    setOptionalField(json, "activeConnectionId", registry.activeConnectionId);
    return json;
}

TabRegistry registryIn(const Json &envelope)
{
    if (const Json &version = envelope.at("version"); version != formatVersion)
        throw JsonError("Version mismatch: " + jsonBytes(version));
    const auto isORMExport = [](const TabModel &tab) { return tab.kind == TabKind::ormExport(); };
    TabRegistry registry { .activeConnectionId = optionalField<QUuid>(envelope, "activeConnectionId") };
    for (const auto &[key, set] : envelope.at("sets").get_ref<const Json::object_t &>()) {
        if (const QUuid connectionId = QUuid::fromString(QString::fromStdString(key)); !connectionId.isNull())
            registry.sets.insert(connectionId, without(set.get<TabSet>(), isORMExport));
    }
    return registry;
}

/// The file itself stays in place, so that there is no moment without it.
void backUp(const QString &path, const QString &backup)
{
    if (!QFile::exists(path))
        return;
    QFile::remove(backup);
    if (::link(QFile::encodeName(path), QFile::encodeName(backup)) != 0)
        writeFileAtomically(backup, readFile(path).value_or(""));
}

}

QString TabPersistence::defaultFilePath() { return applicationSupportFolder() + "/tabs.json"; }

TabRegistry TabPersistence::load()
{
    auto registry = m_file.load<TabRegistry>(registryIn);
    if (m_file.isUnreadable())
        registry = JsonFile(backupPath(), "TabPersistence").load<TabRegistry>(registryIn);
    return registry.value_or(TabRegistry {});
}

QString TabPersistence::backupPath() const { return m_file.path() + ".bak"; }

void TabPersistence::save(const TabRegistry &registry)
{
    const QString temporary = m_file.path() + ".tmp";
    writeFileAtomically(temporary, jsonBytes(envelope(registry)));
    m_file.keepAsideIfUnreadable();
    backUp(m_file.path(), backupPath());
    replaceFile(m_file.path(), temporary);
}
