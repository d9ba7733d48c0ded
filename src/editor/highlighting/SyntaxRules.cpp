#include "editor/highlighting/SyntaxRules.h"

#include <QHash>
#include <QRegularExpression>

namespace {

struct PatternRule {
    PatternRule(const char *pattern, SyntaxRole role)
        : expression(pattern, QRegularExpression::UseUnicodePropertiesOption),
          role(role)
    {
    }

    QRegularExpression expression;
    SyntaxRole role;
};

/// A word that stands in two lists gets the role of the later one.
QHash<QString, SyntaxRole> wordRoles(std::initializer_list<std::pair<SyntaxRole, QString>> lists)
{
    QHash<QString, SyntaxRole> roles;
    for (const auto &[role, words] : lists) {
        for (const QString &word : words.split(' '))
            roles.insert(word, role);
    }
    return roles;
}

/// In the order in which they paint over each other.
struct LanguageRules {
    QList<PatternRule> patterns;
    QHash<QString, SyntaxRole> words;
    bool ignoresCase;
};

constexpr auto numberPattern = R"(\b\d+(\.\d+)?\b)";

LanguageRules sqlRules()
{
    const auto words = wordRoles({
        { SyntaxRole::keyword,
          "SELECT FROM WHERE AND OR NOT IN IS NULL AS ON JOIN LEFT RIGHT INNER OUTER CROSS FULL GROUP BY ORDER ASC "
          "DESC HAVING LIMIT OFFSET INSERT INTO VALUES UPDATE SET DELETE CREATE ALTER DROP TABLE INDEX VIEW SCHEMA "
          "IF EXISTS CASCADE RESTRICT ADD COLUMN PRIMARY KEY FOREIGN REFERENCES UNIQUE CHECK DEFAULT CONSTRAINT "
          "WITH RECURSIVE UNION ALL EXCEPT INTERSECT CASE WHEN THEN ELSE END BETWEEN LIKE ILIKE DISTINCT RETURNING "
          "CONFLICT DO NOTHING BEGIN COMMIT ROLLBACK TRANSACTION SAVEPOINT GRANT REVOKE EXPLAIN ANALYZE VACUUM TRUE "
          "FALSE COALESCE NULLIF CAST" },
        { SyntaxRole::function,
          "COUNT SUM AVG MIN MAX ARRAY_AGG STRING_AGG ROW_NUMBER RANK DENSE_RANK LAG LEAD NOW CURRENT_TIMESTAMP "
          "CURRENT_DATE UPPER LOWER TRIM SUBSTRING LENGTH REPLACE CONCAT COALESCE GREATEST LEAST ABS CEIL FLOOR "
          "ROUND TO_CHAR TO_DATE TO_TIMESTAMP JSON_BUILD_OBJECT JSON_AGG JSONB_SET" },
        { SyntaxRole::type,
          "INTEGER INT SMALLINT BIGINT SERIAL BIGSERIAL REAL FLOAT DOUBLE NUMERIC DECIMAL TEXT VARCHAR CHAR "
          "CHARACTER VARYING BOOLEAN BOOL DATE TIME TIMESTAMP TIMESTAMPTZ UUID JSON JSONB BYTEA ARRAY" },
    });
    return { { { numberPattern, SyntaxRole::number }, { R"([=<>!]+|\|\||&&)", SyntaxRole::operatorSign } },
             words,
             true };
}

LanguageRules mongoShellRules()
{
    const auto words = wordRoles({
        { SyntaxRole::keyword, "db true false null" },
        { SyntaxRole::function,
          "find findOne aggregate countDocuments distinct sort limit skip project projection runCommand ObjectId "
          "ISODate NumberLong NumberDecimal BinData Timestamp MinKey MaxKey" },
    });
    return { { { numberPattern, SyntaxRole::number }, { R"(\$[a-zA-Z][a-zA-Z0-9]*)", SyntaxRole::keyword } },
             words,
             false };
}

const LanguageRules &rulesOf(DatabaseType dialect)
{
    static const LanguageRules sql = sqlRules();
    static const LanguageRules mongoShell = mongoShellRules();
    return dialect == DatabaseType::mongodb ? mongoShell : sql;
}

}

SyntaxRole wordRole(const QString &word, DatabaseType dialect)
{
    const LanguageRules &rules = rulesOf(dialect);
    return rules.words.value(rules.ignoresCase ? word.toUpper() : word, SyntaxRole::plain);
}

QList<SyntaxRole> syntaxRoles(const QString &line, DatabaseType dialect, const QList<TextRange> &stringsAndComments)
{
    const LanguageRules &rules = rulesOf(dialect);
    QList<SyntaxRole> roles(line.size(), SyntaxRole::plain);
    const auto paint = [&roles](qsizetype start, qsizetype end, SyntaxRole role) {
        std::fill(roles.begin() + start, roles.begin() + end, role);
    };

    for (const TextRange &range : stringsAndComments)
        paint(range.start, range.end, range.isComment ? SyntaxRole::comment : SyntaxRole::string);
    for (const auto &[expression, role] : rules.patterns) {
        for (const QRegularExpressionMatch &match : expression.globalMatch(line))
            paint(match.capturedStart(), match.capturedEnd(), role);
    }
    static const QRegularExpression word(R"(\w+)", QRegularExpression::UseUnicodePropertiesOption);
    for (const QRegularExpressionMatch &match : word.globalMatch(line)) {
        if (const SyntaxRole role = wordRole(match.captured(), dialect); role != SyntaxRole::plain)
            paint(match.capturedStart(), match.capturedEnd(), role);
    }
    return roles;
}
