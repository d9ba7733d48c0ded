/*
 * Follows a Python settings file statement by statement, without running it, and gives the names
 * it ends up with. `pythonNames` starts a `Module` for the file; its constructor walks the blocks,
 * lets a `Scope` evaluate and assign, and starts further modules for imports. All of them share
 * one `Reading`, hence one step budget and one set of variables, and one map of modules. Certainty
 * is passed down the blocks: once a condition cannot be told, assignments below it make names
 * unknown instead of giving them values.
 */
#include "cli/ProjectFolder.h"
#include "cli/reader/Scope.h"
#include "cli/reader/Scripts.h"

#include <QDir>
#include <QScopedValueRollback>

namespace reader {

namespace {

// Both limits end the reading quietly: a module past the first gives no names, and a block past
// the second is skipped.
constexpr size_t mostModules = 100;
constexpr int deepestBlock = 100;

/// The names of the modules that have been read, by file.
using Modules = std::map<QString, Value>;

Value namesOf(Reading &reading, const QString &file, Modules &modules);

std::optional<QString> moduleAt(const ProjectFolder &folder, const QString &path)
{
    return folder.firstFile({ path + ".py", path + "/__init__.py" });
}

/// One line, with all that is indented below it.
struct Statement {
    Tokens line;
    Tokens block;
};

// Needs at least one token. For `if a:` with `b = 1` indented below and `c = 2` after it, the line
// is `if a:`, the block is `b = 1`, and `rest` then begins at `c`.
Statement takeStatement(Tokens &rest)
{
    const int indent = std::max(rest.front().indent, 0);
    const auto lineEnd = std::find_if(rest.begin() + 1, rest.end(), [](auto &token) { return token.beginsLine(); });
    const auto end
        = std::find_if(lineEnd, rest.end(), [=](auto &token) { return token.beginsLine() && token.indent <= indent; });
    const Statement statement { { rest.begin(), lineEnd }, { lineEnd, end } };
    rest = { end, rest.end() };
    return statement;
}

class Module {
public:
    Module(Reading &reading, const QString &file, Modules &modules)
        : m_reading(reading),
          m_file(file),
          m_modules(modules),
          m_scope(reading, file)
    {
        // Entered before anything is read, so that modules importing each other find the names
        // gathered so far instead of starting one another again. The entry shares its members with
        // the scope and fills up as reading goes on.
        modules[file] = m_scope.names();
        follow(tokenize(reading.folder.read(file), Language::python), true);
    }

private:
    /// `isCertain` is false under a condition that cannot be told: what is assigned there becomes unknown.
    void follow(Tokens rest, bool isCertain)
    {
        const QScopedValueRollback depth(m_depth, m_depth + 1);
        // Whether the next `elif`, `else` or `except` is reached; nothing when that cannot be told.
        std::optional<bool> isReached = false;
        // A failed import inside `try` ends the body there, as the exception would.
        while (!rest.empty() && m_depth < deepestBlock && !(m_isTrying && m_importFailed)) {
            const auto [line, block] = takeStatement(rest);
            m_reading.countSteps(line.size() + block.size());
            const Token &keyword = line.front();
            const size_t colon = find(line, { u":" });
            // The body may stand on the same line, as in `if a: b = 1`. Colons inside brackets do
            // not count, since they belong to a group's children.
            const Tokens body = colon + 1 < line.size() ? line.subspan(colon + 1) : block;

            if (keyword.is(u"if") || keyword.is(u"elif")) {
                if (keyword.is(u"if"))
                    isReached = true;
                const auto holds = m_scope.isTrue(m_scope.evaluate(line.subspan(1, colon - 1)));
                if (isReached == false || holds == false)
                    continue;
                follow(body, isCertain && isReached == true && holds == true);
                // A condition that holds rules out the branches behind it, even if an earlier one
                // could not be told. If it cannot be told itself, this body and the later ones are
                // all followed as uncertain.
                isReached = holds == true ? std::optional(false) : std::nullopt;
            } else if (keyword.is(u"else")) {
                if (isReached != false)
                    follow(body, isCertain && isReached == true);
            } else if (keyword.is(u"try")) {
                const QScopedValueRollback trying(m_isTrying, true);
                follow(body, isCertain);
                // A failed import gives false, which skips the `else` and lets the `except` below
                // be followed with certainty.
                isReached = !std::exchange(m_importFailed, false); // of the `else` behind it
            } else if (keyword.is(u"except")) {
                if (isReached == false) {
                    follow(body, isCertain);
                } else if (find(line, { u"ImportError", u"ModuleNotFoundError" }) == line.size()) {
                    // No import is known to have failed, but another exception might have been
                    // raised, so this handler is uncertain. Handlers for import errors alone are
                    // passed over.
                    follow(body, false);
                    isReached.reset();
                }
            } else if (keyword.is(u"finally") || keyword.is(u"with")) {
                follow(body, isCertain);
            } else if (keyword.is(u"def") && line.size() > 1) {
                // A body is only stored here; its statements count once the function is called.
                m_functions[line[1].text] = body;
            } else if (keyword.is(u"class")) {
                continue;
            } else if (keyword.is(u"for") || keyword.is(u"while") || line.back().is(u":") || keyword.is(u"case")) {
                if (keyword.is(u"for"))
                    forget(line.first(find(line, { u"in" })).subspan(1));
                // The body may run many times or not at all, so nothing assigned in it is certain.
                follow(body, false);
                isReached.reset();
            } else {
                for (const Tokens simple : split(line, u";"))
                    followSimple(simple, isCertain);
            }
        }
    }

    void followSimple(Tokens line, bool isCertain)
    {
        if (line.front().is(u"from"))
            return importNames(line, isCertain);
        if (line.front().is(u"del"))
            return forget(line.subspan(1));

        const size_t equals = size_t(std::ranges::find_if(line, &Token::changesOperand) - line.begin());
        if (equals == line.size()) {
            if (line.size() > 1 && line.back().isGroup('('))
                followCall(line.first(line.size() - 1), line.back(), isCertain);
            return;
        }
        // Cuts off an annotation: the target of `PORT: int = 5432` is `PORT`.
        const Tokens target = line.first(std::min(equals, find(line, { u":" })));
        const std::vector<Tokens> rest = split(line.subspan(equals + 1), u"=");
        if (isCertain && line[equals].is(u"=") && rest.size() == 1 && find(target, { u"," }) == target.size())
            return m_scope.assign(target, m_scope.evaluate(rest.front()));
        // Reached by `+=`, by several targets and by uncertain assignments; all of these leave
        // their targets unknown.
        forget(target);
        for (size_t index = 0; index + 1 < rest.size(); ++index) // a = b = c
            forget(rest[index]);
    }

    void forget(Tokens targets)
    {
        for (const Tokens target : split(targets, u","))
            m_scope.assign(target, {});
    }

    void followCall(Tokens callee, const Token &arguments, bool isCertain)
    {
        if (callee.size() > 2 && callee.back().is(u"update"))
            return update(callee.first(callee.size() - 2), m_scope.evaluateMembers(arguments), isCertain);
        // Such a call may define or replace names of any kind, so the scope as a whole is opened.
        if (callee.back().is(u"exec") || callee.back().is(u"include"))
            return m_scope.names().merge({});
        if (callee.back().is(u"load_dotenv") || callee.back().is(u"read_env"))
            return loadVariables(m_scope.evaluateMembers(arguments), isCertain);
        m_scope.forgetAfterCall(callee, arguments);
        // Taking the function out before following it means that recursion ends at once and that
        // each definition is followed at most once.
        if (const auto function = m_functions.extract(callee.front().text))
            follow(function.mapped(), false);
    }

    void loadVariables(const Value &arguments, bool isCertain)
    {
        const auto firstGiven = [&](std::initializer_list<const char *> names) {
            const auto given = std::ranges::find_if(names, [&](auto name) { return !arguments[name].isNone(); });
            return given == names.end() ? Value::none() : arguments[*given];
        };
        // An override that is not given counts as false, but one that cannot be told counts as
        // true.
        m_reading.loadVariables(firstGiven({ "0", "dotenv_path", "env_file" }),
                                m_scope.isTrue(firstGiven({ "override", "overwrite" })) != false, isCertain);
    }

    void update(Tokens dictionary, const Value &arguments, bool isCertain)
    {
        const Value changes = Value::object();
        changes.merge(arguments["0"]);
        changes.merge(arguments);
        // "0" is the positional dictionary itself, whose entries have just been merged, and not a
        // key to set.
        changes.members->byKey.erase("0");
        if (changes.members->isOpen)
            m_scope.evaluate(dictionary).merge({});
        for (const auto &[key, value] : changes.members->byKey)
            m_scope.assignMember(dictionary, Value::ofText(key), isCertain ? value : Value {});
    }

    void importNames(Tokens line, bool isCertain)
    {
        const size_t import = find(line, { u"import" });
        if (import + 1 >= line.size())
            return;
        QString module;
        for (const Token &part : line.subspan(1, import - 1))
            module += part.text;
        const Tokens wanted = line.back().isGroup('(') ? Tokens(line.back().children) : line.subspan(import + 1);
        const bool wantsAll = line.back().is(u"*");
        const auto file = fileOf(module);
        if (!file) {
            // A library is not imported whole or by a relative name; a missing file of local settings is.
            m_importFailed = m_isTrying && (wantsAll || module.startsWith('.'));
            return;
        }

        const Value names = namesOf(m_reading, *file, m_modules);
        const auto take = [&](const QString &name, const Value &value) {
            // Leaves out names such as `__file__`, which the importing scope has set for its own
            // file.
            if (!name.startsWith("__"))
                m_scope.assign(name, isCertain ? value : Value {});
        };
        m_reading.countSteps(names.members->byKey.size());
        if (wantsAll) {
            if (names.members->isOpen)
                m_scope.names().merge({});
            // Walks a copy, because in a circular import these may be the very names that `take`
            // writes to.
            for (const auto &[name, value] : std::map(names.members->byKey))
                take(name, value);
            return;
        }
        for (const Tokens entry : split(wanted, u",")) {
            // In `A as B` the first token is the name there and the last the name here.
            if (names.members->isOpen || names.members->byKey.contains(entry.front().text))
                take(entry.back().text, names[entry.front().text]);
        }
    }

    std::optional<QString> fileOf(QString module) const
    {
        if (!module.startsWith('.'))
            return pythonModuleFile(m_reading.folder, module);
        // The file's own name counts as a folder, so the first dot only removes it: from
        // "conf/prod.py", `.base` leads to "conf/base" and `..base` to "base".
        QString package = m_file;
        for (; module.startsWith('.'); module.remove(0, 1))
            package += "/..";
        return moduleAt(m_reading.folder, QDir::cleanPath(package + '/' + module.replace('.', '/')));
    }

    Reading &m_reading;
    QString m_file;
    Modules &m_modules;
    Scope m_scope;
    /// The bodies of those that have not been called yet.
    std::map<QString, Tokens> m_functions;
    int m_depth = 0;
    bool m_isTrying = false;
    bool m_importFailed = false;
};

Value namesOf(Reading &reading, const QString &file, Modules &modules)
{
    // The object is made only for what its constructor enters into `modules`.
    if (!modules.contains(file) && modules.size() < mostModules)
        Module(reading, file, modules);
    return modules.contains(file) ? modules[file] : Value::object();
}

}

std::optional<QString> pythonModuleFile(const ProjectFolder &folder, const QString &module)
{
    return moduleAt(folder, QString(module).replace('.', '/'));
}

Value pythonNames(const ProjectFolder &folder, const QString &file)
{
    Modules modules;
    Reading reading(folder, Language::python);
    return namesOf(reading, file, modules);
}

}
