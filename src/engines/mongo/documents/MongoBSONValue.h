#pragma once

#include "engines/mongo/documents/MongoBSONDocument.h"
#include "model/result/DatabaseValue.h"
#include "platform/RawValue.h"

/// One BSON element as it is shown. It owns its text, so it may outlive its document.
struct MongoBSONValue {
    enum class Kind {
        bool_,
        int32,
        int64,
        double_,
        decimal128,
        string,
        objectId,
        date,
        regex,
        binary,
        timestamp,
        javascript,
        symbol,
        document,
        array,
        null,
        minKey,
        maxKey,
        undefined,
    };

    Kind kind = Kind::null;
    DatabaseValue databaseValue;

    /// The element on which the iterator stands; null when it cannot be read.
    static MongoBSONValue read(const bson_iter_t &element);
    /// Its kind alone, which costs nothing however large it is.
    static Kind kindOf(const bson_iter_t &element);
    /// The first field of this name; null when there is none.
    static MongoBSONValue ofField(const MongoBSONDocument &document, const char *name);

    /// Nothing for any other kind.
    std::optional<QString> string() const;

    bool operator==(const MongoBSONValue &) const = default;
};

/// The names of types in a schema.
constexpr auto rawValues(MongoBSONValue::Kind)
{
    return std::array { "bool",  "int32", "int64",  "double",    "decimal128", "string", "objectId",
                        "date",  "regex", "binary", "timestamp", "javascript", "symbol", "object",
                        "array", "null",  "minKey", "maxKey",    "undefined" };
}

/// The type that a result's column takes from a value; nothing for null and undefined.
std::optional<QString> columnTypeName(MongoBSONValue::Kind kind);
