#include "drift/check/django/DatabaseRouters.h"

namespace {

bool hasWord(SourceTokens tokens, const QStringList &words)
{
    return std::ranges::any_of(tokens, [&words](const SourceToken &token) {
        return (token.isWord() && words.contains(token.text)) || hasWord(token.children, words);
    });
}

/// Of `allow_migrate(self, db, app_label, model_name=None, **hints)`.
bool answersByModel(SourceTokens method)
{
    QStringList ofModel;
    for (const SourceTokens parameter : splitAt(method[0].children, u",").mid(2)) {
        if (const auto name = std::ranges::find_if(parameter, &SourceToken::isWord); name != parameter.end())
            ofModel << name->text.toString();
    }

    bool asksForModel = false, mayRefuse = false;
    for (const SourceTokens line : splitLines(method.subspan(1))) {
        asksForModel |= !PythonCall::read(line) && hasWord(line, ofModel); // a call by itself only logs
        const auto answer = std::ranges::find(line, u"return", &SourceToken::text);
        if (answer != line.end() && answer + 1 != line.end())
            mayRefuse |= !answer[1].is(u"True") && !answer[1].is(u"None");
    }
    return asksForModel && mayRefuse;
}

}

bool hasRouterByModel(PythonProject &python, const PythonModule &settings)
{
    for (const SourceTokens line : splitLines(settings.code.tokens())) {
        for (const QString &router : line[0].is(u"DATABASE_ROUTERS") ? stringsIn(line) : QStringList()) {
            for (const PythonClass *each : python.classesOf(router)) {
                const auto method = each->methods.constFind("allow_migrate");
                if (method == each->methods.constEnd())
                    continue;
                if (answersByModel(*method))
                    return true;
                break;
            }
        }
    }
    return false;
}
