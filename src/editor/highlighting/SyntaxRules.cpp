#include "editor/highlighting/SyntaxRules.h"

#include <QHash>
#include <QRegularExpression>

namespace {

struct SpanRule {
    Spans bit;
    QStringView opener;
    QStringView closer;
    SyntaxRole role;
};

constexpr SpanRule spanRules[] = {
    { 1, u"/*", u"*/", SyntaxRole::comment },
    { 2, u"'", u"'", SyntaxRole::string },
    { 4, u"\"", u"\"", SyntaxRole::string },
};

/// Calls `closed(start, end)` for each span that ends in the line. Gives the start of the one that does not.
std::optional<qsizetype> followSpans(QStringView line, const SpanRule &rule, bool isOpen, auto closed)
{
    for (qsizetype position = 0;; isOpen = false) {
        const qsizetype start = isOpen ? 0 : line.indexOf(rule.opener, position);
        if (start < 0)
            return std::nullopt;
        const qsizetype closer = line.indexOf(rule.closer, isOpen ? 0 : start + rule.opener.size());
        if (closer < 0)
            return start;
        position = closer + rule.closer.size();
        closed(start, position);
    }
}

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

/// In the order in which they paint over each other; the spans come after the line comment.
struct LanguageRules {
    QStringView lineComment;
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
    return { u"--",
             { { numberPattern, SyntaxRole::number }, { R"([=<>!]+|\|\||&&)", SyntaxRole::operatorSign } },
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
    return { u"//",
             { { numberPattern, SyntaxRole::number }, { R"(\$[a-zA-Z][a-zA-Z0-9]*)", SyntaxRole::keyword } },
             words,
             false };
}

const LanguageRules &rulesOf(EditorLanguage language)
{
    static const LanguageRules sql = sqlRules();
    static const LanguageRules mongoShell = mongoShellRules();
    return language == EditorLanguage::sql ? sql : mongoShell;
}

}

LineSummary::LineSummary(QStringView line)
{
    for (const SpanRule &rule : spanRules) {
        if (followSpans(line, rule, false, [](qsizetype, qsizetype) { }))
            opens |= rule.bit;
        if (followSpans(line, rule, true, [&](qsizetype, qsizetype) { closes |= rule.bit; }))
            staysOpen |= rule.bit;
    }
}

QList<SyntaxRole> syntaxRoles(const QString &line, EditorLanguage language, Spans openBefore, Spans closedLater)
{
    const LanguageRules &rules = rulesOf(language);
    QList<SyntaxRole> roles(line.size(), SyntaxRole::plain);
    const auto paint = [&roles](qsizetype start, qsizetype end, SyntaxRole role) {
        std::fill(roles.begin() + start, roles.begin() + end, role);
    };

    if (const qsizetype start = line.indexOf(rules.lineComment); start >= 0)
        paint(start, line.size(), SyntaxRole::comment);
    for (const SpanRule &rule : spanRules) {
        const auto openAt = followSpans(line, rule, openBefore & rule.bit,
                                        [&](qsizetype start, qsizetype end) { paint(start, end, rule.role); });
        if (openAt && closedLater & rule.bit)
            paint(*openAt, line.size(), rule.role);
    }
    for (const auto &[expression, role] : rules.patterns) {
        for (const QRegularExpressionMatch &match : expression.globalMatch(line))
            paint(match.capturedStart(), match.capturedEnd(), role);
    }
    static const QRegularExpression word(R"(\w+)", QRegularExpression::UseUnicodePropertiesOption);
    for (const QRegularExpressionMatch &match : word.globalMatch(line)) {
        const auto found = rules.words.find(rules.ignoresCase ? match.captured().toUpper() : match.captured());
        if (found != rules.words.end())
            paint(match.capturedStart(), match.capturedEnd(), *found);
    }
    return roles;
}
