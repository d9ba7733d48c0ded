#pragma once

#include "tabs/TabModel.h"

#include <QList>

/// The tabs of one connection. An identifier that names no tab changes nothing.
struct TabSet {
    static constexpr qsizetype closedRecentlyLimit = 10;

    QUuid connectionId;
    /// From left to right.
    QList<TabModel> tabs;
    std::optional<QUuid> activeTabId;
    /// The oldest first.
    QList<QUuid> closedRecently;

    // Null when there is no such tab. The pointers hold until the set changes.
    const TabModel *tab(QUuid id) const;
    const TabModel *activeTab() const;
    const TabModel *firstTabOfKind(const TabKind &kind) const;
    /// The tab that `open` activates in place of adding another one of this kind.
    const TabModel *tabReusedFor(const TabKind &kind) const;
    /// The preview whose content `open` replaces by that of this tab.
    const TabModel *previewReplacedBy(const TabModel &newTab) const;

    std::optional<qsizetype> indexOf(QUuid id) const;

    /// Reuses a tab, replaces the preview or appends; the tab that it lands on becomes active.
    void open(const TabModel &newTab);
    void activate(QUuid id);
    /// An active tab hands over to its right neighbour, or else to its left one.
    void close(QUuid id);
    /// Makes a preview permanent.
    void promote(QUuid id);
    void rename(QUuid id, const QString &title);
    void updatePayload(QUuid id, const TabPayload &payload);
    void keepDocument(QUuid id, const std::shared_ptr<QTextDocument> &document);

    bool operator==(const TabSet &) const = default;
};

void to_json(Json &json, const TabSet &set);
void from_json(const Json &json, TabSet &set);
