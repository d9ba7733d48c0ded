/*
 * Remembers the last word before each string or quoted name and keeps that literal, quotes
 * included, if the word announces a password.
 */
#include "model/sql/LoginPasswords.h"

#include "model/sql/SQLLexer.h"

QStringList loginPasswords(QStringView sql, DatabaseType dialect)
{
    QStringList passwords;
    for (const QList<SQLToken> &statement : SQLLexer::statements(sql, dialect)) {
        // "WHERE password = 'x'" is a question like any other, and worth running again.
        if (!statement.first().isAnyWord({ u"CREATE", u"ALTER", u"SET", u"GRANT", u"CHANGE", u"ATTACH", u"PRAGMA" }))
            continue;
        // Stays set to the statement's end, so BY counts in IDENTIFIED BY 'x' but not without
        // IDENTIFIED.
        bool isIdentified = false;
        // Symbols leave it alone: at the string in PASSWORD = 'x' it is still PASSWORD. A literal
        // that is no password clears it.
        SQLToken word;
        for (const SQLToken &token : statement) {
            isIdentified |= token.isAnyWord({ u"IDENTIFIED" });
            if (token.kind == SQLToken::Kind::word)
                word = token;
            else if (token.kind != SQLToken::Kind::string && token.kind != SQLToken::Kind::quotedName)
                continue;
            else if (word.text.endsWith(u"PASSWORD", Qt::CaseInsensitive) || word.isAnyWord({ u"KEY", u"REKEY" })
                     || (isIdentified && word.isAnyWord({ u"BY", u"AS", u"USING", u"REPLACE" })))
                passwords << token.text.toString();
            else
                word = {};
        }
    }
    return passwords;
}
