#pragma once

#include "model/DatabaseType.h"

#include <QString>
#include <optional>

/// Where a whole statement goes into a text, so that it stays one of its own.
struct StatementPlace {
    /// At the caret, or behind the statement around it.
    qsizetype position = 0;
    /// Where the statement in front lacks its semicolon, unless only the user can tell whether it is whole.
    std::optional<qsizetype> missingSemicolon;
    bool isFollowed = false;
    /// What follows is no statement, but a WHERE that the new one lacks, or what leads to it.
    bool hasRest = false;
};

/// Without a comment swallowing the semicolon, and with only one.
QString withSemicolon(QString statement, DatabaseType dialect);

/// For a change behind which the rest of a statement stands: neither a semicolon nor a comment may cut off the WHERE.
QString inFrontOfRest(QString statement, QStringView rest, DatabaseType dialect);

/// Whether the rest of a statement, such as its WHERE, stands behind what takes the place of that range.
bool isFollowedByRest(QStringView text, qsizetype start, qsizetype end, DatabaseType dialect);

/// Whether what takes the place of that range is a part of what stands in front: of a statement, or of the body of a routine.
bool belongsToMore(QStringView text, qsizetype start, qsizetype end, DatabaseType dialect);

/// Nothing when `statement` is none, or can be a part of what stands around the caret.
std::optional<StatementPlace> placeForStatement(QStringView statement, QStringView text, qsizetype caret,
                                                DatabaseType dialect);
