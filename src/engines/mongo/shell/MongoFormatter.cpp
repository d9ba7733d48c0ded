#include "engines/mongo/shell/MongoFormatter.h"

#include "engines/mongo/shell/MongoExtendedJSON.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "platform/json/JsonSyntax.h"

namespace {

const QStringList methodsWithFilterOrProjection { "find",     "findOne", "countDocuments",
                                                  "distinct", "project", "projection" };

bool isSetOfOperators(const JsonSyntax &object)
{
    return !object.member(u"$ref")
        && std::ranges::all_of(object.children, [](const JsonSyntax &member) { return member.key().startsWith('$'); });
}

void sortWhereOrderMeansNothing(JsonSyntax &value, bool isFilterOrProjection)
{
    const QString key = value.key();
    if (key == "$literal")
        return;
    if (value.isObject()
        && (isFilterOrProjection || key == "$match" || key == "$regularExpression" || isSetOfOperators(value)))
        value.sortMembers();
    for (JsonSyntax &child : value.children)
        sortWhereOrderMeansNothing(child, false);
}

/// What cannot be read stays as typed, and so do comments with all around them.
QString formatObject(QStringView literal, bool isFilterOrProjection)
{
    if (MongoExtendedJSON::withoutComments(literal) != literal)
        return literal.toString();
    try {
        const QString json = MongoExtendedJSON::convertShellLiterals(literal);
        JsonSyntax object = JsonSyntax::parse(json);
        sortWhereOrderMeansNothing(object, isFilterOrProjection);
        return object.indentedText();
    } catch (const Error &) {
        return literal.toString();
    }
}

/// Over one comment, string, regular expression, word or other character.
void skipToken(ShellTextCursor &cursor)
{
    if (cursor.takeComment())
        return;
    const char32_t first = cursor.current();
    if (first == '"' || first == '\'' || first == '/')
        cursor.takeDelimited();
    else if (cursor.takeWhile(isWordCharacter).isEmpty())
        cursor.advance();
}

void skipObject(ShellTextCursor &cursor)
{
    int depth = 0;
    do {
        depth += (cursor.current() == '{') - (cursor.current() == '}');
        skipToken(cursor);
    } while (depth > 0 && !cursor.atEnd());
}

}

QString MongoFormatter::format(const QString &text)
{
    const QString statement = text.trimmed();
    if (statement.isEmpty())
        throw MongoFormatterError::empty();
    try {
        MongoShellParser::parse(statement);
    } catch (const MongoShellParserError &error) {
        throw MongoFormatterError::unparseable(error.message());
    }

    QString formatted;
    QStringView method;
    int depth = 0;
    for (ShellTextCursor cursor(statement); !cursor.atEnd();) {
        const qsizetype start = cursor.index();
        const char32_t first = cursor.current();
        if (first == '{') {
            skipObject(cursor);
            formatted
                += formatObject(cursor.textSince(start), depth == 1 && methodsWithFilterOrProjection.contains(method));
            continue;
        }
        skipToken(cursor);
        formatted += cursor.textSince(start);
        depth += (first == '(' || first == '[') - (first == ')' || first == ']');
        if (depth == 0 && isWordCharacter(first))
            method = cursor.textSince(start);
    }
    return formatted;
}
