#pragma once

#include "engines/mongo/MongoCapabilities.h"

#include <QStringList>
#include <optional>

enum class MongoCompletionKind { keyword, method, cursorMethod, aggregationStage, queryOperator, collection };

struct MongoCompletion {
    QString token;
    MongoCompletionKind kind = MongoCompletionKind::keyword;
    QString summary;
    std::optional<MongoServerVersion> requiredVersion;
    QString name = token; ///< what is typed of it

    /// A server of unknown version supports everything.
    bool isSupportedBy(const std::optional<MongoCapabilities> &server) const;
    /// Names the version that is needed when the server is older.
    QString summaryFor(const std::optional<MongoCapabilities> &server) const;
};

/// What an accepted completion replaces; the "$" of an operator belongs to it.
QStringView mongoWordAtEnd(QStringView text);

/// The completions that begin with the word before the caret or, when there are none, those that contain it.
QList<MongoCompletion> mongoCompletions(QStringView textBeforeCaret, const QStringList &collections);
