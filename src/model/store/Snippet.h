#pragma once

#include "platform/Timestamp.h"

#include <QString>

/// A named piece of SQL that the editor puts in the place of its keyword.
struct Snippet {
    struct Expansion {
        QString text;
        /// Where the first "${cursor}" stood, else the end of the text.
        qsizetype caret = 0;
    };

    /// Absent until the snippet is saved.
    std::optional<qint64> id;
    QString name;
    /// Unique among all snippets, the empty one too.
    QString keyword;
    QString sql;
    /// Empty for none.
    QString folder;
    QString description;
    Timestamp createdAt = currentTimestamp();
    Timestamp updatedAt = createdAt;

    /// Fills in "${table}", "${schema}", "${database}" and "${date}", in this order, and removes "${cursor}".
    Expansion expand(const QString &table, const QString &schema, const QString &database) const;

    bool operator==(const Snippet &) const = default;
};
