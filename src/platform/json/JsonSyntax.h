#pragma once

#include <QString>
#include <optional>
#include <vector>

/// JSON as it was written. Unlike Json it keeps the digits of numbers, the escapes of strings and repeated keys, and
/// reads an object of any width in linear time.
///
/// It points into the text, which must outlive it.
struct JsonSyntax {
    enum class Kind { null, boolean, number, string, array, object };

    Kind kind = Kind::null;
    /// A scalar as written; a string with its quotes.
    QStringView token;
    /// Of an object's member, as written, with its quotes.
    QStringView keyToken;
    /// Elements or members.
    std::vector<JsonSyntax> children;

    /// Throws JsonError, which says in plain words what was found.
    static JsonSyntax parse(QStringView text);
    static std::optional<JsonSyntax> tryParse(QStringView text);

    bool isObject() const { return kind == Kind::object; }
    QString key() const;
    /// Of a string, with its escapes undone.
    QString string() const;
    /// The first member of this name; null when there is none.
    const JsonSyntax *member(QStringView name) const;
    /// Null also when that member is of another kind.
    const JsonSyntax *member(QStringView name, Kind wanted) const;

    /// Its own members only. Those of one name keep their order.
    void sortMembers();

    QString compactText() const;
    /// One child on each line, two blanks for each level, and " : " after keys.
    QString indentedText() const;
};

/// The text as a JSON string, quotes included.
QString jsonStringLiteral(const QString &text);
