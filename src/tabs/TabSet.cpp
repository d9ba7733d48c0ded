#include "tabs/TabSet.h"

#include <algorithm>

template <typename Field>
static const TabModel *firstTabWith(const QList<TabModel> &tabs, Field TabModel::*field, const Field &value)
{
    const auto found = std::ranges::find(tabs, value, field);
    return found == tabs.end() ? nullptr : &*found;
}

const TabModel *TabSet::tab(QUuid id) const { return firstTabWith(tabs, &TabModel::id, id); }

const TabModel *TabSet::activeTab() const { return activeTabId ? tab(*activeTabId) : nullptr; }

const TabModel *TabSet::firstTabOfKind(const TabKind &kind) const { return firstTabWith(tabs, &TabModel::kind, kind); }

const TabModel *TabSet::tabReusedFor(const TabKind &kind) const
{
    return kind.isSingleton() || kind.isUniquePerTarget() ? firstTabOfKind(kind) : nullptr;
}

const TabModel *TabSet::previewReplacedBy(const TabModel &newTab) const
{
    return newTab.isPreview && !tabReusedFor(newTab.kind) ? firstTabWith(tabs, &TabModel::isPreview, true) : nullptr;
}

std::optional<qsizetype> TabSet::indexOf(QUuid id) const
{
    const TabModel *found = tab(id);
    return found ? std::optional(found - tabs.constData()) : std::nullopt;
}

void TabSet::open(const TabModel &newTab)
{
    if (const TabModel *reused = tabReusedFor(newTab.kind)) {
        activeTabId = reused->id;
        if (newTab.kind.isUniquePerTarget() && !newTab.isPreview)
            promote(*activeTabId);
    } else if (const TabModel *preview = previewReplacedBy(newTab)) {
        activeTabId = preview->id;
        TabModel &replaced = tabs[*indexOf(*activeTabId)];
        replaced.kind = newTab.kind;
        replaced.title = newTab.title;
        replaced.payload = newTab.payload;
        replaced.hasUnsavedChanges = false;
    } else {
        activeTabId = newTab.id;
        tabs.append(newTab);
    }
}

void TabSet::activate(QUuid id)
{
    if (tab(id))
        activeTabId = id;
}

void TabSet::close(QUuid id)
{
    const auto index = indexOf(id);
    if (!index)
        return;
    tabs.removeAt(*index);
    closedRecently.append(id);
    closedRecently = closedRecently.last(std::min(closedRecently.size(), closedRecentlyLimit));
    if (activeTabId == id)
        activeTabId = tabs.isEmpty() ? std::nullopt : std::optional(tabs.at(std::min(*index, tabs.size() - 1)).id);
}

void TabSet::promote(QUuid id)
{
    if (const auto index = indexOf(id))
        tabs[*index].isPreview = false;
}

void TabSet::rename(QUuid id, const QString &title)
{
    if (const auto index = indexOf(id))
        tabs[*index].title = title;
}

void TabSet::updatePayload(QUuid id, const TabPayload &payload)
{
    if (const auto index = indexOf(id))
        tabs[*index].payload = payload;
}

void TabSet::keepDocument(QUuid id, const std::shared_ptr<QTextDocument> &document)
{
    if (const auto index = indexOf(id))
        tabs[*index].document = document;
}

void to_json(Json &json, const TabSet &set)
{
    json = { { "connectionId", set.connectionId }, { "tabs", set.tabs }, { "closedRecently", set.closedRecently } };
    setOptionalField(json, "activeTabId", set.activeTabId);
}

void from_json(const Json &json, TabSet &set)
{
    json.at("connectionId").get_to(set.connectionId);
    json.at("tabs").get_to(set.tabs);
    json.at("closedRecently").get_to(set.closedRecently);
    set.activeTabId = optionalField<QUuid>(json, "activeTabId");
}
