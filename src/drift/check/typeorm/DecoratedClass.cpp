#include "drift/check/typeorm/DecoratedClass.h"

#include <QStringList>

namespace typeorm {

namespace {

/// Takes what follows an "@" off the front.
Decorator takeDecorator(SourceTokens &tokens)
{
    while (startsWith(tokens, { u"", u".", u"" }))
        tokens = tokens.subspan(2);
    Decorator decorator { .name = tokens[0].text };
    tokens = tokens.subspan(1);
    if (startsWith(tokens, { u"<", u"", u">", u"(" }))
        tokens = tokens.subspan(3);
    if (startsWith(tokens, { u"(" })) {
        for (const SourceTokens argument : splitAt(tokens[0].children, u",")) {
            if (argument[0].isGroup('{'))
                decorator.options = SourceArguments(argument[0].children, u":");
            else
                decorator.arguments.append(argument);
        }
        tokens = tokens.subspan(1);
    }
    return decorator;
}

QList<Decorator> takeDecorators(SourceTokens &tokens)
{
    QList<Decorator> decorators;
    while (startsWith(tokens, { u"@", u"" })) {
        tokens = tokens.subspan(1);
        decorators << takeDecorator(tokens);
    }
    return decorators;
}

void skipModifiers(SourceTokens &tokens)
{
    static const QStringList modifiers { "export",   "default",  "abstract", "public",   "protected", "private",
                                         "readonly", "override", "declare",  "accessor", "get",       "set" };
    while (startsWith(tokens, { u"", u"" }) && modifiers.contains(tokens[0].text))
        tokens = tokens.subspan(1);
}

/// From what follows a property's name.
QStringView declaredType(SourceTokens tokens)
{
    if (startsWith(tokens, { u"!" }) || startsWith(tokens, { u"?" }))
        tokens = tokens.subspan(1);
    if (!startsWith(tokens, { u":" }))
        return {};
    QStringView type;
    for (size_t index = 1; index < tokens.size(); ++index) {
        const SourceToken &token = tokens[index];
        const bool goesOn = token.is(u"|") || tokens[index - 1].is(u"|") || index == 1;
        if (token.is(u";") || token.is(u"=") || (token.startsLine && !goesOn))
            break;
        if (token.is(u"|") || token.is(u"null") || token.is(u"undefined"))
            continue;
        if (!type.isEmpty() || !token.isWord())
            return {};
        type = token.text;
    }
    return type;
}

QList<Member> readMembers(SourceTokens body, const QString &fileName)
{
    QList<Member> members;
    while (!body.empty()) {
        QList<Decorator> decorators = takeDecorators(body);
        skipModifiers(body);
        if (body.empty())
            break;
        if (!decorators.isEmpty()) {
            const QString name = body[0].isWord() ? body[0].text.toString() : body[0].value;
            members.append({ { name, std::move(decorators), fileName }, declaredType(body.subspan(1)) });
        }
        body = body.subspan(1);
    }
    return members;
}

}

const Decorator *Decorated::decorator(QStringView decoratorName) const
{
    const auto found = std::ranges::find(decorators, decoratorName, &Decorator::name);
    return found == decorators.end() ? nullptr : &*found;
}

const Decorator *DecoratedClass::entity() const
{
    const Decorator *found = decorator(u"Entity");
    for (const Decorator &each : decorators) {
        if (!found && each.name.endsWith(u"Entity") && each.name != u"ViewEntity" && each.name != u"ChildEntity")
            found = &each;
    }
    return found;
}

QList<DecoratedClass> readClasses(SourceTokens file, const QString &fileName)
{
    QList<DecoratedClass> classes;
    while (!file.empty()) {
        QList<Decorator> decorators = takeDecorators(file);
        skipModifiers(file);
        if (!startsWith(file, { u"class", u"" })) {
            file = file.subspan(std::min<size_t>(1, file.size()));
            continue;
        }
        DecoratedClass found { { file[1].text.toString(), std::move(decorators), fileName } };
        size_t index = 2, baseStart = 0;
        for (int openTypeLists = 0; index < file.size() && (openTypeLists > 0 || !file[index].isGroup('{')); ++index) {
            openTypeLists += int(file[index].is(u"<")) - int(file[index].is(u">"));
            if (openTypeLists == 0 && file[index].is(u"extends"))
                baseStart = index + 1;
        }
        if (baseStart > 0)
            found.base = file.subspan(baseStart, index - baseStart);
        if (index < file.size())
            found.members = readMembers(file[index].children, fileName);
        classes.append(std::move(found));
        file = file.subspan(index);
    }
    return classes;
}

std::optional<Decorator> madeDecorator(SourceTokens file, QStringView name)
{
    for (SourceTokens rest = file; rest.size() > 4; rest = rest.subspan(1)) {
        const bool isArrow = startsWith(rest, { u"const", u"", u"=", u"(" });
        if (!rest[1].is(name) || (!isArrow && !startsWith(rest, { u"function", u"", u"(" })))
            continue;
        const SourceTokens parameters = rest[isArrow ? 3 : 2].children;
        SourceTokens body = rest.subspan(isArrow ? 4 : 3); // perhaps with a type in front
        while (!body.empty() && !(isArrow ? body[0].is(u"=>") : body[0].isGroup('{')))
            body = body.subspan(1);
        body = body.subspan(isArrow && !body.empty());
        if (startsWith(body, { u"{" }))
            body = body[0].children;
        if (startsWith(body, { u"return" }))
            body = body.subspan(1);
        const bool isCall = parameters.empty() && startsWith(body, { u"", u"(" });
        return isCall && resolveImport(file, body[0].text).module == u"typeorm" ? std::optional(takeDecorator(body))
                                                                                : std::nullopt;
    }
    return std::nullopt;
}

Import resolveImport(SourceTokens file, QStringView localName)
{
    for (; file.size() > 2; file = file.subspan(1)) {
        if (!file[1].is(u"from") || file[2].kind != SourceToken::Kind::string)
            continue;
        if (file[0].is(localName))
            return { localName.toString(), file[2].value };
        for (const SourceTokens item : splitAt(file[0].children, u",")) {
            if (item.back().is(localName))
                return { item.front().text.toString(), file[2].value };
        }
    }
    return { localName.toString(), {} };
}

}
