#include "drift/check/eloquent/MethodCall.h"

namespace eloquent {

/// What `self::NAME`, `$this->name` or `$name` is called where it gets its value; empty for anything else.
static QString declaredName(SourceTokens tokens)
{
    if (tokens.size() == 1 && tokens[0].isWord())
        return tokens[0].text.toString();
    if (tokens.size() == 3 && startsWith(tokens, { u"$this", u"->", u"" }))
        return '$' + tokens[2].text.toString();
    const bool isOwn = tokens.size() == 3 && (tokens[0].is(u"self") || tokens[0].is(u"static"));
    return isOwn ? tokens[2].text.toString() : QString();
}

void Constants::collect(SourceTokens tokens)
{
    for (size_t index = 0; index < tokens.size(); ++index) {
        const SourceTokens rest = tokens.subspan(index);
        collect(rest[0].children);
        if (startsWith(rest, { u"as", u"" }) || (rest.size() == 2 && startsWith(rest, { u"=>", u"" }))) {
            m_texts.insert(rest[1].text.toString(), std::nullopt); // a loop's variable
        } else if (rest.size() > 3 && startsWith(rest, { u"", u"=" })) {
            const bool isProperty = index > 0 && tokens[index - 1].is(u"->");
            const QString name = (isProperty ? "$" : "") + rest[0].text.toString();
            constexpr size_t longestValue = 12;
            const SourceTokens value = rest.subspan(2, std::min(rest.size() - 2, longestValue));
            const auto text = literalText(
                value.first(std::ranges::find(value, QStringView(u";"), &SourceToken::text) - value.begin()));
            m_texts.insert(name, m_texts.value(name, text) == text ? text : std::nullopt);
            const bool isList = rest[3].is(u";") && rest[2].isGroup('[') && !m_lists.contains(name);
            m_lists.insert(name, isList ? rest.subspan(2, 1) : SourceTokens());
        }
    }
}

std::optional<QString> Constants::literalText(SourceTokens tokens) const
{
    const bool isDriver = tokens.size() > 2 && startsWith(tokens.last(2), { u"getDriverName", u"(" });
    return isDriver ? std::optional(m_driver) : stringValue(tokens);
}

std::optional<QString> Constants::text(SourceTokens tokens) const
{
    const QString name = declaredName(tokens);
    return name.isEmpty() ? literalText(tokens) : m_texts.value(name);
}

QString Constants::name(SourceTokens tokens) const
{
    if (const auto value = text(tokens))
        return *value;
    throw Unknowable(tokens.empty() ? "a call without a name" : "the name " + sourceText(tokens).toString());
}

QStringList Constants::names(SourceTokens tokens) const
{
    QStringList values;
    for (const SourceTokens item : listItems(startsWith(tokens, { u"array", u"(" }) ? tokens.subspan(1) : tokens))
        values << name(item);
    return values;
}

std::optional<QStringList> Constants::list(SourceTokens tokens) const
{
    const SourceTokens written = m_lists.value(declaredName(tokens), tokens);
    if (!startsWith(written, { u"[" }))
        return std::nullopt;
    QStringList texts;
    for (const SourceTokens item : listItems(written)) {
        const auto value = text(item);
        if (!value)
            return std::nullopt;
        texts << *value;
    }
    return texts;
}

CallChain::CallChain(SourceTokens tokens)
{
    while (startsWith(tokens, { u"->", u"", u"(" }) || startsWith(tokens, { u"::", u"", u"(" })) {
        calls.append({ tokens[1].text.toString().toLower(), SourceArguments(tokens[2].children, u":"),
                       sourceText(tokens.subspan(1, 2)) });
        tokens = tokens.subspan(3);
        tokenCount += 3;
    }
}

const MethodCall *CallChain::modifier(QStringView name) const
{
    for (qsizetype index = calls.size() - 1; index > 0; --index) {
        if (calls[index].name == name)
            return &calls[index];
    }
    return nullptr;
}

std::optional<bool> CallChain::flag(QStringView name) const
{
    const MethodCall *call = modifier(name);
    if (!call)
        return std::nullopt;
    return sourceText(call->arguments.at(0, u"value")).compare(u"false", Qt::CaseInsensitive) != 0;
}

}
