#include "cli/ProjectFolder.h"
#include "cli/reader/Scope.h"
#include "cli/reader/Scripts.h"

namespace reader {

namespace {

/// Semicolons may be left out: a line that begins with a word ends a statement that could end there.
size_t statementLength(Tokens tokens)
{
    for (size_t at = 0; at < tokens.size(); ++at) {
        if (tokens[at].is(u";"))
            return at;
        if (at == 0 || !tokens[at].beginsLine() || !tokens[at].isWord() || tokens[at].is(u"as")
            || tokens[at].is(u"satisfies"))
            continue;
        const Token &before = tokens[at - 1];
        if (before.kind != Token::Kind::symbol || before.is(u"!") || before.is(u">") || before.is(u"/…/"))
            return at;
    }
    return tokens.size();
}

class Script {
public:
    Script(const ProjectFolder &folder, const QString &file)
        : m_tokens(tokenize(folder.read(file), Language::javaScript)),
          m_scope(folder, file, Language::javaScript)
    {
        m_module.set("exports", Value::object());
        m_scope.assign("module", m_module);
        m_scope.assign("exports", m_module["exports"]);
        if (m_tokens.size() == 1)
            m_module.set("exports", m_scope.evaluate(m_tokens));
        for (Tokens rest = m_tokens; !rest.empty();) {
            const size_t length = statementLength(rest);
            follow(rest.first(length));
            rest = rest.subspan(std::max<size_t>(length, 1));
        }
    }

    Value exported() const { return m_module["exports"]; }

    std::optional<Value> argumentOfNew(const QString &className) { return argumentOfNew(className, m_tokens); }

private:
    void follow(Tokens statement)
    {
        if (statement.size() < 2)
            return;
        if (statement[0].is(u"export")) {
            if (statement[1].is(u"default") || statement[1].is(u"="))
                return m_module.set("exports", m_scope.evaluate(statement.subspan(2)));
            statement = statement.subspan(1);
        }
        const size_t equals = find(statement, { u"=" });
        if (isDeclaration(statement[0])) {
            if (equals > 1 && equals < statement.size())
                declare(statement[1], statement.subspan(equals + 1));
        } else if (equals < statement.size() && targetBefore(statement, equals).size() == equals) {
            m_scope.assign(statement.first(equals), m_scope.evaluate(statement.subspan(equals + 1)));
        } else {
            forgetAssigned(statement);
        }
    }

    static bool isDeclaration(const Token &token) { return token.is(u"const") || token.is(u"let") || token.is(u"var"); }

    void declare(const Token &target, Tokens expression)
    {
        if (target.isWord())
            return m_scope.assign(target.text, m_scope.evaluate(expression));
        // const { host, port: dbPort = 5432 } = …
        for (const Tokens entry : split(target.children, u",")) {
            const size_t equals = find(entry, { u"=" });
            if (equals == 0)
                continue;
            const std::vector<Token> access { { Token::Kind::group, "(", { expression.begin(), expression.end() } },
                                              { Token::Kind::symbol, "." },
                                              entry.front() };
            const Value value = target.isGroup('{') ? m_scope.evaluate(access) : Value {};
            const bool takesDefault = value.isNone() && equals < entry.size();
            m_scope.assign(entry[equals - 1].text, takesDefault ? m_scope.evaluate(entry.subspan(equals + 1)) : value);
        }
    }

    /// The `a.b["c"]` that ends before `end`.
    static Tokens targetBefore(Tokens tokens, size_t end)
    {
        size_t start = end;
        while (start > 0 && (tokens[start - 1].isWord() || tokens[start - 1].isGroup('['))) {
            if (!tokens[--start].isWord())
                continue;
            if (start == 0 || !tokens[start - 1].is(u"."))
                break;
            --start;
        }
        return tokens.subspan(start, end - start);
    }

    /// Conditions, loops and functions are not followed, so what they assign to is no longer known.
    void forgetAssigned(Tokens tokens)
    {
        for (size_t at = 0; at < tokens.size(); ++at) {
            forgetAssigned(tokens[at].children);
            if (at > 2 && tokens[at - 3].is(u"Object") && tokens[at - 1].is(u"assign"))
                m_scope.evaluateMembers(tokens[at])["0"].merge({});
            if (find(tokens.subspan(at, 1), { u"=", u"+=", u"||=", u"?\?=" }) > 0)
                continue;
            const Tokens target = targetBefore(tokens, at);
            if (target.size() == at || !isDeclaration(tokens[at - target.size() - 1]))
                m_scope.assign(target, {});
        }
    }

    std::optional<Value> argumentOfNew(const QString &className, Tokens tokens)
    {
        for (size_t at = 0; at < tokens.size(); ++at) {
            if (at > 1 && tokens[at - 2].is(u"new") && tokens[at - 1].is(className) && tokens[at].isGroup('('))
                return m_scope.evaluateMembers(tokens[at])["0"];
            if (auto inside = argumentOfNew(className, tokens[at].children))
                return inside;
        }
        return std::nullopt;
    }

    std::vector<Token> m_tokens;
    Scope m_scope;
    Value m_module = Value::object();
};

}

Value scriptValue(const ProjectFolder &folder, const QString &file) { return Script(folder, file).exported(); }

std::optional<Value> constructorArgument(const ProjectFolder &folder, const QString &file, const QString &className)
{
    return Script(folder, file).argumentOfNew(className);
}

}
