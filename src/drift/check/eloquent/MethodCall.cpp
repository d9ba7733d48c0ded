#include "drift/check/eloquent/MethodCall.h"

namespace eloquent {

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
