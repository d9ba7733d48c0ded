/*
 * Words the parse errors with which TypeORM Drift declines a project, so that each begins alike
 * and an unmodelled feature is named with its file.
 */
#pragma once

#include "drift/check/ORMSchemaInfo.h"

namespace typeorm {

/// `reason` goes on from "TypeORM Drift ".
inline ORMSchemaParserError refusal(const QString &reason)
{
    return ORMSchemaParserError::parseError("TypeORM Drift " + reason);
}

// Begins with a space, as it follows a finished sentence.
inline const QString driftIsDisabled
    = QStringLiteral(" Connection remains available, but Drift is disabled to avoid false positives.");

inline ORMSchemaParserError notModelled(const QString &feature, const QString &fileName)
{
    return refusal("does not yet model " + feature + " safely in " + fileName + '.' + driftIsDisabled);
}

}
