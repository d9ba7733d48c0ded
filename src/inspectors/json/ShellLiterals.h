#pragma once

#include <QString>
#include <optional>

struct JsonSyntax;

struct ShellLiteral {
    QString text;
    bool isNumber = false;
};

/// How the MongoDB shell writes a value of Extended JSON: ObjectId("…") for {"$oid": "…"}. Nothing for any other value,
/// and where the literal would not say the same.
std::optional<ShellLiteral> shellLiteral(const JsonSyntax &value);
