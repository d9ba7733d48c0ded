#pragma once

#include <QString>

/// Where a collection tab stands. Documents are never counted, so a full page is taken to have a successor.
struct CollectionPage {
    qint64 pageSize = 100;
    qint64 skip = 0;
    /// The documents of the page that arrived last.
    qint64 lastPageCount = 0;

    bool canGoPrev() const { return skip > 0; }
    bool canGoNext() const { return lastPageCount >= pageSize; }

    QString rangeText() const
    {
        return lastPageCount == 0 ? "No documents" : QString("Showing %1–%2").arg(skip + 1).arg(skip + lastPageCount);
    }
};
