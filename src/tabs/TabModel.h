#pragma once

#include "tabs/TabPayload.h"

/// One open tab. `TabModel { .connectionId = id, .kind = kind }` is a new one with the defaults of its kind.
struct TabModel {
    QUuid id = QUuid::createUuid();
    QUuid connectionId;
    TabKind kind;
    QString title = kind.defaultTitle();
    /// Stays when the other tabs are closed.
    bool isPinned = false;
    /// The next preview takes its place, and it is not saved.
    bool isPreview = false;
    bool hasUnsavedChanges = false;
    Timestamp createdAt = currentTimestamp();
    TabPayload payload = defaultPayload(kind);

    bool operator==(const TabModel &) const = default;
};

void to_json(Json &json, const TabModel &tab);
void from_json(const Json &json, TabModel &tab);
