/*
 * Brings SQL expressions and type names to one spelling by regular expressions and a pass over the
 * letters, both of which leave quoted stretches alone. The normalizing functions first reduce
 * white space, then unquote plain names, and last close up the punctuation, which expects single
 * blanks.
 */
#include "model/sql/SQLExpression.h"

#include <QRegularExpression>

namespace {

/// Finds `pattern` only where it is not within quotes.
QRegularExpression outsideQuotes(const QString &pattern)
{
    // Where `pattern` fails and a quoted stretch begins, that stretch is matched whole, then
    // skipped and rejected. `pattern` must come first, as that for plain names begins with a quote
    // itself.
    return QRegularExpression(pattern + R"re(|(?:'[^']*'|"[^"]*")(*SKIP)(*FAIL))re");
}

QString withPlainNamesAndSingleBlanks(const QString &expression)
{
    // A doubled quote belongs to a longer name.
    static const QRegularExpression plainName = outsideQuotes(R"re((?<!")"([a-z_][a-z0-9_$]*)"(?!"))re");
    return withSingleBlanks(expression).replace(plainName, "\\1");
}

QString recasedOutside(QStringView quotes, QString text, QChar (QChar::*recased)() const noexcept)
{
    QChar openQuote;
    for (QChar &character : text) {
        // A doubled quote closes and opens again at once, so it needs no case of its own.
        if (character == openQuote)
            openQuote = {};
        else if (openQuote.isNull() && quotes.contains(character))
            openQuote = character;
        else if (openQuote.isNull())
            character = (character.*recased)();
    }
    return text;
}

}

QString withSingleBlanks(const QString &expression)
{
    static const QRegularExpression blanks = outsideQuotes("\\s+");
    return expression.trimmed().replace(blanks, " ");
}

QString normalizeSQLExpression(const QString &expression)
{
    static const QRegularExpression spacedPunctuation = outsideQuotes(" ?([(),]|::) ?");
    return withPlainNamesAndSingleBlanks(expression).replace(spacedPunctuation, "\\1");
}

QString normalizeSQLExpressionLowercased(const QString &expression)
{
    // Blanks behind ")" stay: TIMESTAMP (3) WITH TIME ZONE becomes timestamp(3) with time zone.
    static const QRegularExpression needlessBlank = outsideQuotes("(?<=[(,]) | (?=[(),])");
    return recasedOutside(u"\"", withPlainNamesAndSingleBlanks(expression).remove(needlessBlank), &QChar::toLower);
}

QString lowercasedOutsideQuotes(const QString &expression)
{
    return recasedOutside(u"'\"", expression, &QChar::toLower);
}

QString uppercasedOutsideQuotes(const QString &expression)
{
    return recasedOutside(u"'\"", expression, &QChar::toUpper);
}
