#pragma once

#include <QString>
#include <span>
#include <vector>

namespace reader {

enum class Language { javaScript, python, ruby };

/// A piece of a configuration script. Brackets nest, so that what is not understood can be stepped over whole.
struct Token {
    enum class Kind { word, number, symbol, text, group, textWithInsertions };

    Kind kind = Kind::symbol;
    /// Of a text without its quotes and escapes; of a group its opening bracket.
    QString text;
    /// What a group holds. Of a text with insertions: texts and groups in turn.
    std::vector<Token> children;
    /// The indentation of the line that the token begins; -1 for all others.
    int indent = -1;

    bool is(QStringView wordOrSymbol) const
    {
        return (kind == Kind::word || kind == Kind::symbol) && text == wordOrSymbol;
    }
    bool isGroup(char bracket) const { return kind == Kind::group && text == QLatin1Char(bracket); }
    bool isWord() const { return kind == Kind::word; }
    /// "=", "+=", "++" and their like.
    bool changesOperand() const;
    bool beginsLine() const { return indent >= 0; }
};

using Tokens = std::span<const Token>;

/// Empty for brackets nested more deeply than in any real script.
std::vector<Token> tokenize(const QString &source, Language language);

/// The place of the first of these words or symbols; the size when there is none.
size_t find(Tokens tokens, std::initializer_list<QStringView> any);
/// Without empty parts.
std::vector<Tokens> split(Tokens tokens, QStringView separator);

}
