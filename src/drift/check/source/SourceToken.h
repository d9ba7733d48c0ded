#pragma once

#include <QList>
#include <QString>
#include <optional>
#include <span>
#include <vector>

struct SourceToken;

/// Neighbouring tokens of one level. They point into their SourceCode, which must outlive them.
using SourceTokens = std::span<const SourceToken>;

/// A piece of a project's source code. A pair of brackets is one token with all that it holds, so that a reader never
/// counts brackets, and never meets a comment or the inside of a string.
struct SourceToken {
    enum class Kind : quint8 {
        /// In PHP with its "$" and its backslashes: `$table`, `App\Models\User`.
        word,
        /// Without a sign.
        number,
        /// Here-documents and template strings too.
        string,
        /// (…), […] or {…}
        group,
        /// One character, or one of -> ?-> :: => == === != !== ...; also a whole regular expression.
        symbol,
    };

    Kind kind = Kind::symbol;
    /// No token of its level stands before it on its line.
    bool startsLine = false;
    /// A string with code or variables in it, whose value nobody knows.
    bool isInterpolated = false;
    /// How many characters stand before it on its line.
    int column = 0;
    /// As written, with quotes and brackets.
    QStringView text;
    /// Of a string: without quotes and escapes.
    QString value;
    /// Of a group.
    std::vector<SourceToken> children;

    /// This word or this symbol.
    bool is(QStringView wordOrSymbol) const { return text == wordOrSymbol; }
    bool isWord() const { return kind == Kind::word; }
    bool isGroup(char16_t opening) const { return kind == Kind::group && text.front() == opening; }
};

/// From the first token to the last as written, with the comments between them.
QStringView sourceText(SourceTokens tokens);

/// Whether the tokens begin with these words and symbols. "(", "[" and "{" stand for a group, "" for any word.
bool startsWith(SourceTokens tokens, std::initializer_list<QStringView> pattern);

/// The pieces between the separators, without empty ones.
QList<SourceTokens> splitAt(SourceTokens tokens, QStringView separator);

/// Line by line; a line goes on while one of its brackets is open.
QList<SourceTokens> splitLines(SourceTokens tokens);

/// The value where the tokens are nothing but string literals.
std::optional<QString> stringValue(SourceTokens tokens);

/// The digits, with their sign and without "_", where the tokens are nothing but a number.
std::optional<QString> numberValue(SourceTokens tokens);

/// The items where the tokens are one (…) or […]; else the tokens as the only item, or no item for no tokens.
QList<SourceTokens> listItems(SourceTokens tokens);

/// The strings among `listItems`.
QStringList stringItems(SourceTokens tokens);

/// What stands between the commas of a call, an object or a map: `"a", null: false`.
struct SourceArguments {
    SourceArguments() = default;
    /// `nameMark` follows a name, which is a word or a string: "=" in Python, ":" elsewhere, "=>" in PHP's arrays.
    SourceArguments(SourceTokens tokens, QStringView nameMark);

    // Empty where there is none.
    SourceTokens at(qsizetype index) const { return positional.value(index); }
    SourceTokens operator[](QStringView name) const;
    /// An argument that may be given either way.
    SourceTokens at(qsizetype index, QStringView name) const;

    bool has(QStringView name) const { return !(*this)[name].empty(); }
    /// Whether its value is exactly this word: `is(u"null", u"False")`.
    bool is(QStringView name, QStringView word) const { return sourceText((*this)[name]) == word; }

    QList<SourceTokens> positional;
    QList<std::pair<QStringView, SourceTokens>> named;
};
