#pragma once

#include "model/sql/SQLLexer.h"
#include "platform/Error.h"

#include <QStringList>
#include <span>

class PostgreSQLDDLParserError final : public Error {
public:
    using Error::Error;

    static PostgreSQLDDLParserError unterminated(const QString &what);
    static PostgreSQLDDLParserError invalidStatement(const QString &text);
    static PostgreSQLDDLParserError unsupportedStatement(const QString &text);
};

struct QualifiedName {
    QString schema;
    QString name;

    QString key() const { return schema + '.' + name; }
    bool operator<(const QualifiedName &other) const
    {
        return std::tie(schema, name) < std::tie(other.schema, other.name);
    }
};

/// Takes a statement, or a part of one, apart from the front. What is not as expected throws `invalidStatement`.
/// A phrase is tokens in capitals with one blank between them, and stands for them in any letter case.
class DDLReader {
public:
    explicit DDLReader(std::span<const SQLToken> tokens) : m_whole(tokens), m_rest(tokens) { }

    /// Without comments, and with all quotes and parentheses closed. The tokens point into `sql`.
    static QList<QList<SQLToken>> splitStatements(const QString &sql);

    bool atEnd() const { return m_rest.empty(); }
    bool isAt(QStringView phrase) const;
    bool isAtAny(std::initializer_list<QStringView> phrases) const;
    /// Passes the phrase if it comes next.
    bool take(QStringView phrase);
    /// Passes one token, or one pair of brackets with all that it holds.
    void skip();
    /// Passes what stands before the first of the phrases outside brackets, or all, and gives it.
    DDLReader takeUpTo(std::initializer_list<QStringView> phrases);

    QString takeIdentifier();
    QualifiedName takeQualifiedName(const QString &usualSchema = "public");
    QString takeStringLiteral();
    /// The parts between the commas of the next pair of parentheses; whatever stands before it is passed.
    QList<DDLReader> takeList();
    QStringList takeIdentifierList();

    /// All of it, whatever has been taken.
    QString text() const;
    /// What is left.
    QString rest() const { return DDLReader(m_rest).text(); }
    PostgreSQLDDLParserError invalid() const { return PostgreSQLDDLParserError::invalidStatement(text()); }
    PostgreSQLDDLParserError unsupported() const { return PostgreSQLDDLParserError::unsupportedStatement(text()); }

private:
    /// How many tokens the phrase takes up; 0 when it does not come next.
    size_t lengthOf(QStringView phrase) const;

    std::span<const SQLToken> m_whole;
    std::span<const SQLToken> m_rest;
};
