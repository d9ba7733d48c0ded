#pragma once

#include "engines/mongo/shell/ShellTextCursor.h"
#include "platform/Error.h"

class MongoExtendedJSONError final : public Error {
public:
    MongoExtendedJSONError(QString message, ShellTextSpan span) : Error(std::move(message)), m_span(span) { }

    const ShellTextSpan &span() const { return m_span; }

private:
    ShellTextSpan m_span;
};

namespace MongoExtendedJSON {

/// Rewrites unquoted keys, single-quoted strings, regular expressions and the constructors ObjectId, ISODate,
/// NumberLong and NumberDecimal as Extended JSON. All else is copied, so the layout stays and the result need not be
/// JSON. A comma that ends a list or an object is left out. Throws MongoExtendedJSONError.
QString convertShellLiterals(QStringView text);

/// With blanks in the place of comments, so that all else keeps its position.
QString withoutComments(QStringView text);

}
