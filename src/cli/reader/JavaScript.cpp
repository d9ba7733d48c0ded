/*
 * Reads JavaScript and TypeScript configurations without running them. The text becomes tokens,
 * which are cut into statements; each one first loads the environment files it asks for, then its
 * declaration, assignment or export is carried out in a Scope. Conditions, loops and function
 * bodies are not carried out: what they might change is set to unknown, so that no outdated value
 * is reported. Each public function follows the script afresh and takes one result from it.
 */
#include "cli/ProjectFolder.h"
#include "cli/reader/Scope.h"
#include "cli/reader/Scripts.h"

#include <QRegularExpression>

namespace reader {

namespace {

/// Whether these end in `else`, `if (…)` or their like, which govern the statement that follows.
bool endsInHead(Tokens tokens)
{
    // The bool counts as 0 or 1: for `if (x)` the last two tokens are taken and the first of them
    // is `if`, for `else` just the last. The tokens must not be empty.
    const bool hasCondition = tokens.size() > 1 && tokens.back().isGroup('(');
    return find(tokens.last(1 + hasCondition).first(1), { u"if", u"else", u"for", u"while", u"do" }) == 0;
}

/// Semicolons may be left out: a line that begins with a word ends a statement that could end there.
size_t statementLength(Tokens tokens)
{
    for (size_t at = 0; at < tokens.size(); ++at) {
        if (tokens[at].is(u";"))
            return at;
        // `as` and `satisfies` continue an expression on a new line, and the statement after `if
        // (x)` belongs to it. The first token never ends a statement, so only a leading semicolon
        // gives length 0.
        if (at == 0 || !tokens[at].beginsLine() || !tokens[at].isWord() || tokens[at].is(u"as")
            || tokens[at].is(u"satisfies") || endsInHead(tokens.first(at)))
            continue;
        const Token &before = tokens[at - 1];
        // After a symbol such as `=` or a comma the statement goes on. These three can end an
        // expression: `!` after a value, `>` after type arguments, and a regular expression.
        if (before.kind != Token::Kind::symbol || before.is(u"!") || before.is(u">") || before.is(u"/…/"))
            return at;
    }
    return tokens.size();
}

class Script {
public:
    // Does all the following, so the methods below see the state at the end of the script.
    Script(const ProjectFolder &folder, const QString &file, Preloaded preloaded = Preloaded::nothing)
        : m_tokens(tokenize(folder.read(file), Language::javaScript)),
          m_reading(folder, Language::javaScript),
          m_scope(m_reading, file)
    {
        if (preloaded == Preloaded::dotEnv)
            m_reading.loadVariables(Value::none(), false, true);
        // Copies of a Value have to share their members here: `exports.a = 1` and `module.exports
        // = …` go through the scope, but the result is read from `m_module`.
        m_module.set("exports", Value::object());
        m_scope.assign("module", m_module);
        m_scope.assign("exports", m_module["exports"]);
        // A file of one token is a bare object or list, as in JSON, and is itself the export.
        if (m_tokens.size() == 1)
            m_module.set("exports", m_scope.evaluate(m_tokens));
        for (Tokens rest = m_tokens; !rest.empty();) {
            const size_t length = statementLength(rest);
            // Comes before the statement is followed, so that its own expressions already see the
            // loaded variables.
            loadVariables(rest.first(length), true);
            follow(rest.first(length));
            // The length leaves out the semicolon, so the next round starts at it with length 0.
            // The minimum of 1 steps over it and keeps the loop from standing still.
            rest = rest.subspan(std::max<size_t>(length, 1));
        }
    }

    Value exported() const { return m_module["exports"]; }
    Value variable(const QString &name) const { return m_reading.variable(name); }

    std::optional<Value> argumentOfNew(const QString &className)
    {
        std::vector<Construction> found;
        findConstructions(className, m_tokens, found);
        if (found.empty())
            return std::nullopt;
        // With several constructions the first counts only if it certainly runs. Two in the
        // branches of an `if` give an empty value, which differs from finding none.
        return found.size() == 1 || found.front().isUnconditional ? found.front().argument : Value {};
    }

private:
    struct Construction {
        Value argument;
        bool isUnconditional;
    };

    void follow(Tokens statement)
    {
        if (statement.size() < 2)
            return;
        if (statement[0].is(u"import"))
            return importEnvironment(statement);
        if (statement[0].is(u"export")) {
            // `export =` is TypeScript's form. Other exports are followed like the declaration
            // behind the word.
            if (statement[1].is(u"default") || statement[1].is(u"="))
                return m_module.set("exports", evaluate(statement.subspan(2)));
            statement = statement.subspan(1);
        }
        const size_t equals = find(statement, { u"=" });
        if (isDeclaration(statement[0])) {
            // The name is the second token, so `=` comes third at the earliest. A type between
            // them is passed over, as in `const a: Options = {…}`.
            if (equals > 1 && equals < statement.size())
                declare(statement[1], evaluate(statement.subspan(equals + 1)));
        } else if (equals < statement.size() && targetBefore(statement, equals).size() == equals) {
            // Reached only if the target is all that stands before `=`. In `if (x) a = 1` it is
            // not, so `a` is forgotten instead of set.
            m_scope.assign(statement.first(equals), evaluate(statement.subspan(equals + 1)));
        } else {
            forgetChanged(statement, true);
        }
    }

    Value evaluate(Tokens expression)
    {
        // Functions within the expression may change names, which must be unknown before it is
        // evaluated.
        forgetChanged(expression, false);
        return m_scope.evaluate(expression);
    }

    /// `import "dotenv/config"`, `dotenv.config({ path })` under whatever name, and `process.loadEnvFile(path)`.
    void loadVariables(Tokens tokens, bool isCertain)
    {
        // Fits `config`, names with `dotenv` in them, and names like `loadEnvConfig`.
        static const QRegularExpression loader("^config$|dotenv|^(load|config)env",
                                               QRegularExpression::CaseInsensitiveOption);
        for (size_t at = 0; at < tokens.size(); ++at) {
            const Token &token = tokens[at];
            // Once such a word has appeared, the rest of these tokens may not run, so the flag is
            // never set again on this level.
            isCertain &= find(tokens.subspan(at, 1), { u"if", u"else", u"&&", u"||", u"?", u"=>" }) != 0;
            if (token.kind == Token::Kind::text && token.text.contains("dotenv")) {
                // Stays set for later statements, because `config` is too common a name to count
                // before dotenv is mentioned.
                m_usesDotEnv = true;
                if (token.text.endsWith("/config"))
                    m_reading.loadVariables(Value::none(), false, isCertain);
            }
            // Arguments are handled before the call around them. Braces may be a body that never
            // runs, so what they load is uncertain.
            loadVariables(token.children, isCertain && !token.isGroup('{'));
            if (at == 0 || !token.isGroup('(') || !tokens[at - 1].isWord())
                continue;
            const QString &callee = tokens[at - 1].text;
            if (callee == "loadEnvFile") {
                m_reading.loadVariables(m_scope.evaluateMembers(token)["0"], false, isCertain);
            } else if (m_usesDotEnv && callee.contains(loader)) {
                const Value options = m_scope.evaluateMembers(token)["0"];
                // A call whose first argument is not an object is taken for another library's. An
                // `override` that cannot be decided counts as set.
                if (options.kind == Value::Kind::object || token.children.empty())
                    m_reading.loadVariables(options["path"], m_scope.isTrue(options["override"]) != false, isCertain);
            }
        }
    }

    /// import { env } from "node:process"
    void importEnvironment(Tokens statement)
    {
        // Other forms of import have no children here, so nothing is found in them.
        const Tokens names = statement[1].children;
        // The part after the last colon makes `process` and `node:process` equal.
        if (statement.back().text.section(':', -1) == "process" && find(names, { u"env" }) < names.size())
            m_scope.assign("env", { .text = "process.env" });
    }

    static bool isDeclaration(const Token &token) { return token.is(u"const") || token.is(u"let") || token.is(u"var"); }

    void declare(const Token &target, const Value &whole)
    {
        if (target.isWord())
            return m_scope.assign(target.text, whole);
        // const { host, port: dbPort = 5432 } = …
        for (const Tokens entry : split(target.children, u",")) {
            // Without `=` this is the entry's length, so the token before it is the local name
            // either way. In `port: dbPort = 5432` it is 3, which gives `dbPort`.
            const size_t equals = find(entry, { u"=" });
            // Also skips the empty entry that a trailing comma leaves.
            if (equals == 0)
                continue;
            const bool isNamed = target.isGroup('{') && entry.front().isWord();
            const Value value = isNamed ? m_scope.member(whole, Value::ofText(entry.front().text)) : Value {};
            // For `{ host: "db" }` the pattern above gives `host` "db" and `dbPort` 5432.
            const bool takesDefault = value.isNone() && equals < entry.size();
            m_scope.assign(entry[equals - 1].text, takesDefault ? m_scope.evaluate(entry.subspan(equals + 1)) : value);
        }
    }

    /// The `a.b["c"]` that ends before `end`.
    static Tokens targetBefore(Tokens tokens, size_t end)
    {
        size_t start = end;
        // Walks backwards: an index must have something before it, so the walk goes on, while a
        // word goes on only over a dot. Before the end of `x = a.b["c"]` it takes four tokens and
        // stops at `=`.
        while (start > 0 && (tokens[start - 1].isWord() || tokens[start - 1].isGroup('['))) {
            if (!tokens[--start].isWord())
                continue;
            if (start == 0 || !tokens[start - 1].is(u"."))
                break;
            --start;
        }
        return tokens.subspan(start, end - start);
    }

    /// Whether the call from `start` up to `end` is a statement of its own.
    static bool standsAlone(Tokens statements, size_t start, size_t end)
    {
        // A call begins a statement after a block or a condition, after one of these words, or on
        // a new line that does not continue an operator.
        const bool begins = start == 0 || statements[start - 1].kind == Token::Kind::group
            || find(statements.subspan(start - 1, 1), { u";", u"else", u"&&", u"await" }) == 0
            || (statements[start].beginsLine() && statements[start - 1].kind != Token::Kind::symbol);
        const bool ends = end == statements.size() || statements[end].is(u";") || statements[end].beginsLine();
        // At least one token must stand before the parentheses, and `if (x)`, which looks like a
        // call, is ruled out.
        return start + 1 < end && begins && ends && !endsInHead(statements.first(end));
    }

    /// Conditions, loops and functions are not followed, so what they change is no longer known.
    void forgetChanged(Tokens tokens, bool areStatements)
    {
        for (size_t at = 0; at < tokens.size(); ++at) {
            const Token &token = tokens[at];
            // Inner tokens come first. Only braces can hold statements, so a bare call counts as
            // one there.
            forgetChanged(token.children, token.isGroup('{'));
            if (token.is(u"delete")) {
                const Tokens rest = tokens.subspan(at + 1);
                // Each `delete` scans the rest again, so the length of the scan is counted too.
                m_reading.countSteps(statementLength(rest));
                m_scope.assign(rest.first(statementLength(rest)), {});
            }
            if (!token.isGroup('(') && !token.changesOperand())
                continue;
            const Tokens target = targetBefore(tokens, at);
            const size_t start = at - target.size();
            if (token.changesOperand()) {
                // `const` and `let` make a new name in their block: `{ const url = "x" }` leaves
                // an outer `url` known, `{ url = "x" }` does not.
                if (start == 0 || (!tokens[start - 1].is(u"const") && !tokens[start - 1].is(u"let")))
                    m_scope.assign(target, {});
            } else if (target.size() == 3 && target[0].is(u"Object") && target[2].is(u"assign")) {
                // `Object.assign` changes its first argument, and what it adds is not worked out.
                m_scope.evaluateMembers(token)["0"].merge({});
            } else if (areStatements && standsAlone(tokens, start, at + 1)) {
                // Such a call may change the object it is made on or its arguments.
                m_scope.forgetAfterCall(target, token);
            }
        }
    }

    /// `locals` are the names that mean something else here than at the top of the script.
    void findConstructions(const QString &className, Tokens tokens, std::vector<Construction> &found,
                           QStringList locals = {})
    {
        // Nested tokens have their own storage, so the address of the first token tells the levels
        // apart.
        const bool isTop = tokens.data() == m_tokens.data();
        // Two finds already settle whether the result is ambiguous.
        for (size_t at = 0; at < tokens.size() && found.size() < 2; ++at) {
            const Token &token = tokens[at];
            m_reading.countSteps(1);
            if (at > 1 && tokens[at - 2].is(u"new") && tokens[at - 1].is(className) && token.isGroup('(')) {
                // A parameter `url` must not be read as the script's own `url`. The scope is not
                // restored afterwards, so this has to be the last use of it.
                for (const QString &name : locals)
                    m_scope.assign(name, {});
                // Three tokens back from the parentheses is what stands before `new`.
                const bool isAssigned = at > 2 && (tokens[at - 3].is(u"=") || tokens[at - 3].is(u"default"));
                found.push_back({ m_scope.evaluateMembers(token)["0"], isTop && isAssigned });
            } else if (!isTop && at > 0 && isDeclaration(tokens[at - 1])) {
                // Applies to the rest of this level and to what is nested in it. Declarations at
                // the top are the script's own names and stay known.
                locals += wordsIn(token);
            } else if (!token.children.empty()) {
                const QStringList parameters = parametersBefore(tokens.first(at));
                m_reading.countSteps(size_t(locals.size() + parameters.size()));
                findConstructions(className, token.children, found, locals + parameters);
            }
        }
    }

    static QStringList wordsIn(const Token &token)
    {
        // Takes types and defaults along with the names. That can make too much unknown, but gives
        // no wrong value.
        QStringList words = token.isWord() ? QStringList { token.text } : QStringList();
        for (const Token &child : token.children)
            words += wordsIn(child);
        return words;
    }

    /// Of the function whose body follows these, with room for an arrow and a type between.
    static QStringList parametersBefore(Tokens tokens)
    {
        // In `(url: string): Promise<void> => {` six tokens lie between the parameters and the
        // body, within the limit.
        for (size_t skipped = 0; skipped < std::min<size_t>(tokens.size(), 8); ++skipped) {
            const Tokens head = tokens.first(tokens.size() - skipped);
            // The parentheses of `if (x) {` hold a condition and no parameters.
            if (head.back().isGroup('('))
                return endsInHead(head) ? QStringList() : wordsIn(head.back());
        }
        return {};
    }

    std::vector<Token> m_tokens;
    // Must be declared before `m_scope`, which is constructed from it.
    Reading m_reading;
    Scope m_scope;
    Value m_module = Value::object();
    bool m_usesDotEnv = false;
};

}

Value scriptValue(const ProjectFolder &folder, const QString &file, Preloaded preloaded)
{
    return Script(folder, file, preloaded).exported();
}

Value variableAfterScript(const ProjectFolder &folder, const QString &file, const QString &name)
{
    // Preloads nothing, so of the environment files just those that the script loads count.
    return Script(folder, file).variable(name);
}

std::optional<Value> constructorArgument(const ProjectFolder &folder, const QString &file, const QString &className)
{
    return Script(folder, file).argumentOfNew(className);
}

}
