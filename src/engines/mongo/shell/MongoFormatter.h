#pragma once

#include "platform/Error.h"

class MongoFormatterError final : public Error {
public:
    static MongoFormatterError unparseable(const QString &reason) { return { "Cannot parse query: " + reason }; }
    static MongoFormatterError empty() { return { "Query is empty." }; }

private:
    MongoFormatterError(QString message) : Error(std::move(message)) { }
};

namespace MongoFormatter {

/// Rewrites the statement's objects as indented Extended JSON and leaves all around them as typed. Keys are sorted
/// only where their order means nothing. Throws MongoFormatterError.
QString format(const QString &text);

}
