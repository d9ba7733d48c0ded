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
};

/// Without a comment swallowing the semicolon, and with only one.
QString withSemicolon(QString statement, DatabaseType dialect);

/// Whether what takes the place of that range is a part of more: of a statement around it, or of the body of a routine.
/// Between two statements there may be no semicolon.
bool belongsToMore(QStringView text, qsizetype start, qsizetype end, DatabaseType dialect);

/// Nothing when `statement` is none, or can be a part of what stands around the caret.
std::optional<StatementPlace> placeForStatement(QStringView statement, QStringView text, qsizetype caret,
                                                DatabaseType dialect);
