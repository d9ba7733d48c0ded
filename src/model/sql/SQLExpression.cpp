#include "model/sql/SQLExpression.h"

#include <QRegularExpression>

namespace {

QString withPlainNamesAndSingleBlanks(const QString &expression)
{
    // A doubled quote belongs to a longer name.
    static const QRegularExpression plainName(R"re((?<!")"([a-z_][a-z0-9_$]*)"(?!"))re");
    return expression.simplified().replace(plainName, "\\1");
}

QString lowercasedOutside(QStringView quotes, QString text)
{
    QChar openQuote;
    for (QChar &character : text) {
        if (character == openQuote)
            openQuote = {};
        else if (openQuote.isNull() && quotes.contains(character))
            openQuote = character;
        else if (openQuote.isNull())
            character = character.toLower();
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
    return lowercasedOutside(u"\"", withPlainNamesAndSingleBlanks(expression).remove(needlessBlank));
}

QString lowercasedOutsideQuotes(const QString &expression) { return lowercasedOutside(u"'\"", expression); }
