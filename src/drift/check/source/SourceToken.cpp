#include "drift/check/source/SourceToken.h"

QStringView sourceText(SourceTokens tokens)
{
    return tokens.empty() ? QStringView() : QStringView(tokens.front().text.begin(), tokens.back().text.end());
}

bool startsWith(SourceTokens tokens, std::initializer_list<QStringView> pattern)
{
    const auto fits = [](QStringView wanted, const SourceToken &token) {
        if (wanted.isEmpty())
            return token.isWord();
        return token.kind == SourceToken::Kind::group ? token.text.first(1) == wanted : token.is(wanted);
    };
    return tokens.size() >= pattern.size() && std::equal(pattern.begin(), pattern.end(), tokens.begin(), fits);
}

QList<SourceTokens> splitAt(SourceTokens tokens, QStringView separator)
{
    QList<SourceTokens> pieces;
    size_t start = 0;
    for (size_t index = 0; index <= tokens.size(); ++index) {
        if (index < tokens.size() && !tokens[index].is(separator))
            continue;
        if (index > start)
            pieces.append(tokens.subspan(start, index - start));
        start = index + 1;
    }
    return pieces;
}

QList<SourceTokens> splitLines(SourceTokens tokens)
{
    QList<SourceTokens> lines;
    size_t start = 0;
    for (size_t index = 1; index <= tokens.size(); ++index) {
        if (index == tokens.size() || tokens[index].startsLine) {
            lines.append(tokens.subspan(start, index - start));
            start = index;
        }
    }
    return lines;
}

std::optional<QString> stringValue(SourceTokens tokens)
{
    if (tokens.empty())
        return std::nullopt;
    QString value;
    for (const SourceToken &token : tokens) {
        if (token.kind != SourceToken::Kind::string || token.isInterpolated)
            return std::nullopt;
        value += token.value;
    }
    return value;
}

std::optional<QString> numberValue(SourceTokens tokens)
{
    const bool isNegative = startsWith(tokens, { u"-" });
    if (tokens.size() != (isNegative ? 2 : 1) || tokens.back().kind != SourceToken::Kind::number)
        return std::nullopt;
    return (isNegative ? "-" : "") + tokens.back().text.toString().remove('_');
}

QList<SourceTokens> listItems(SourceTokens tokens)
{
    if (tokens.size() == 1 && (tokens[0].isGroup('(') || tokens[0].isGroup('[')))
        return splitAt(tokens[0].children, u",");
    return tokens.empty() ? QList<SourceTokens>() : QList { tokens };
}

QStringList stringItems(SourceTokens tokens)
{
    QStringList strings;
    for (const SourceTokens item : listItems(tokens)) {
        if (const auto value = stringValue(item))
            strings.append(*value);
    }
    return strings;
}

SourceArguments::SourceArguments(SourceTokens tokens, QStringView nameMark)
{
    for (const SourceTokens piece : splitAt(tokens, u",")) {
        if (piece.size() > 2 && piece[1].is(nameMark))
            named.emplaceBack(piece[0].kind == SourceToken::Kind::string ? QStringView(piece[0].value) : piece[0].text,
                              piece.subspan(2));
        else
            positional.append(piece);
    }
}

SourceTokens SourceArguments::operator[](QStringView name) const
{
    const auto found = std::ranges::find(named, name, &decltype(named)::value_type::first);
    return found == named.end() ? SourceTokens() : found->second;
}

SourceTokens SourceArguments::at(qsizetype index, QStringView name) const
{
    const SourceTokens byName = (*this)[name];
    return byName.empty() ? at(index) : byName;
}
