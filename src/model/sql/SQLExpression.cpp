#include "model/sql/SQLExpression.h"

#include <QRegularExpression>

namespace {

QString withPlainNamesAndSingleBlanks(const QString &expression)
{
    // A doubled quote belongs to a longer name.
    static const QRegularExpression plainName(R"re((?<!")"([a-z_][a-z0-9_$]*)"(?!"))re");
    return expression.simplified().replace(plainName, "\\1");
}

QString recasedOutside(QStringView quotes, QString text, QChar (QChar::*recased)() const noexcept)
{
    QChar openQuote;
    for (QChar &character : text) {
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

QString normalizeSQLExpression(const QString &expression)
{
    static const QRegularExpression spacedPunctuation(" ?([(),]|::) ?");
    return withPlainNamesAndSingleBlanks(expression).replace(spacedPunctuation, "\\1");
}

QString normalizeSQLExpressionLowercased(const QString &expression)
{
    static const QRegularExpression needlessBlank("(?<=[(,]) | (?=[(),])");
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
