#include "drift/check/eloquent/Function.h"

namespace eloquent {

std::optional<Function> Function::read(SourceTokens tokens)
{
    const size_t start = startsWith(tokens, { u"static" }) ? 1 : 0;
    tokens = tokens.subspan(start);
    if (!startsWith(tokens, { u"function" }) && !startsWith(tokens, { u"fn" }))
        return std::nullopt;
    // Between the word and the body stand at most a name, two lists and a type.
    Function function;
    bool hasParameters = false;
    for (size_t index = 1; index < std::min<size_t>(tokens.size(), 12) && !tokens[index].is(u";"); ++index) {
        if (tokens[index].isGroup('(')) {
            if (hasParameters)
                function.sharesVariables = tokens[index].text.contains('&');
            else
                function.parameters = tokens[index].children;
            hasParameters = true;
        } else if (hasParameters && tokens[index].isGroup('{')) {
            function.body = tokens[index].children;
            function.tokenCount = start + index + 1;
            return function;
        } else if (hasParameters && tokens[index].is(u"=>")) {
            const SourceTokens rest = tokens.subspan(index + 1);
            const auto endsBody = [](const SourceToken &token) { return token.is(u",") || token.is(u";"); };
            function.body = rest.first(std::ranges::find_if(rest, endsBody) - rest.begin());
            function.tokenCount = start + index + 1 + function.body.size();
            return function;
        }
    }
    return std::nullopt;
}

QStringView Function::parameter(qsizetype index) const
{
    for (const SourceToken &token : splitAt(parameters, u",").value(index)) {
        if (token.text.startsWith('$'))
            return token.text;
    }
    return {};
}

}
