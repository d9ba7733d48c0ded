#pragma once

#include "tabs/TabPayload.h"

class QTextDocument;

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
    /// The payload's text with its undo, for the next content of the tab; null until somebody has written there. Not saved.
    std::shared_ptr<QTextDocument> document {};

    bool operator==(const TabModel &) const = default;
};

void to_json(Json &json, const TabModel &tab);
void from_json(const Json &json, TabModel &tab);
