/*
 * Reads one Python file from its tokens alone, without running it, into classes, constants and
 * imports. The PythonModule constructor rejects a file that breaks off, collects the imports, then
 * walks the top-level statements and hands each class to `readClass`, which uses the same walk for
 * the class body. Values, bases and methods are token spans into the module's own `code`, and
 * `classesByName` points into `classes`, so they hold only while the module lives and `classes`
 * stays unchanged.
 */
#include "drift/check/django/PythonModule.h"

#include "drift/check/ORMSchemaInfo.h"

#include <QFileInfo>

namespace {

using Lines = std::span<const SourceTokens>;

/// `name = value` or `name: type = value`
std::optional<std::pair<QString, SourceTokens>> readAssignment(SourceTokens line)
{
    if (!startsWith(line, { u"", u"=" }) && !startsWith(line, { u"", u":" }))
        return std::nullopt;
    // Keyword arguments stand inside a bracket's own token and do not split here. `a = b = 5`
    // gives `a` with 5, and a bare `a: int` has one side and counts as no assignment.
    const QList<SourceTokens> sides = splitAt(line, u"=");
    if (sides.size() < 2)
        return std::nullopt;
    SourceTokens value = sides.last();
    // Parentheses around a single expression mean nothing, so `((5))` becomes 5. A comma makes a
    // tuple, whose brackets have to stay, and so do those of the empty `()`.
    while (value.size() == 1 && value[0].isGroup('(') && !value[0].children.empty()
           && std::ranges::none_of(value[0].children, [](const SourceToken &token) { return token.is(u","); }))
        value = value[0].children;
    return std::pair { line[0].text.toString(), value };
}

/// Calls `visit` with each statement of a block, and with the indented lines below it.
void visitStatements(Lines lines, const std::function<void(SourceTokens, Lines)> &visit)
{
    // A statement owns the lines after it that are indented deeper. With columns 0, 4, 8, 0 the
    // first visit gets two lines below it, and the second visit, for the last line, gets none. No
    // line may be empty.
    for (size_t index = 0, end = 1; index < lines.size(); index = end++) {
        while (end < lines.size() && lines[end][0].column > lines[index][0].column)
            ++end;
        visit(lines[index], lines.subspan(index + 1, end - index - 1));
    }
}

/// `kwargs["null"] = True`, `kwargs.setdefault("null", True)` or `super().__init__(null=True)`
QList<std::pair<QString, SourceTokens>> readAddedArguments(Lines body)
{
    QList<std::pair<QString, SourceTokens>> added;
    // `body` holds lines of every depth, so an argument added under an "if" counts like any other.
    for (const SourceTokens line : body) {
        if (startsWith(line, { u"", u"[", u"=" })) {
            added.append({ stringValue(line[1].children).value_or(""), line.subspan(3) });
        } else if (startsWith(line, { u"", u".", u"setdefault", u"(" })) {
            const SourceArguments pair(line[3].children, u"=");
            added.append({ stringValue(pair.at(0)).value_or(""), pair.at(1) });
        } else if (const auto name
                   = std::ranges::find_if(line, [](const SourceToken &token) { return token.is(u"__init__"); });
                   name != line.end() && name + 1 != line.end() && name[1].isGroup('(')) {
            for (const auto &[option, value] : SourceArguments(name[1].children, u"=").named)
                added.append({ option.toString(), value });
        }
    }
    return added;
}

PythonClass readClass(const PythonModule &module, SourceTokens head, Lines body, bool isInner = false)
{
    PythonClass read { .module = &module, .name = head[1].text.toString() };
    const auto colon = std::ranges::find_if(head, [](const SourceToken &token) { return token.is(u":"); });
    // In `class A:` the token before the colon is the name, so there are no bases. Without a colon
    // this is the head's last token, which exists because callers have matched `class` and a name.
    if (colon[-1].isGroup('('))
        read.bases = SourceArguments(colon[-1].children, u"=").positional;

    const auto readStatement = [&](SourceTokens line, Lines below) {
        // Tokens inside brackets are not looked at, so a comprehension does not count, while `x =
        // a if b else c` does.
        read.hasConditionalPart |= std::ranges::any_of(
            line, [](const SourceToken &token) { return token.is(u"if") || token.is(u"for") || token.is(u"try"); });
        if (!isInner && startsWith(line, { u"class", u"" }))
            return read.innerClasses.push_back(readClass(module, line, below, true));
        if (startsWith(line, { u"def", u"__init__" }))
            read.addedArguments = readAddedArguments(below);
        if (startsWith(line, { u"def", u"" }))
            read.assignments.append({ line[1].text.toString(), {} });
        if (startsWith(line, { u"def", u"", u"(" })) {
            // The lines are spans over one token array, so a method can run from its parameters to
            // the last token of its last line.
            const SourceTokens::iterator end = below.empty() ? line.end() : below.back().end();
            read.methods.insert(line[1].text.toString(), { line.begin() + 2, end });
        }
        for (const SourceTokens statement : splitAt(line, u";")) {
            if (const auto assignment = readAssignment(statement))
                read.assignments << *assignment;
        }
    };
    // The body of `class A: x = 1` stands on the head's line; for an indented body this span is
    // empty.
    if (colon != head.end())
        readStatement({ colon + 1, head.end() }, {});
    visitStatements(body, readStatement);
    return read;
}

/// Whether no Python file can end in this line, or would have a reason to.
bool isUnfinished(SourceTokens line)
{
    // These words can be a whole statement by themselves, whereas another bare name would do
    // nothing and is taken for half a statement.
    static const QStringList wholeStatements { "pass", "return", "continue", "break", "raise", "yield" };
    const SourceToken &last = line.back();
    const bool isHead = line[0].is(u"class") || line[0].is(u"def");
    const bool followsNumber = line.size() > 1 && line[line.size() - 2].kind == SourceToken::Kind::number; // "1."
    if (last.is(u":") || last.is(u"=") || (last.is(u".") && !followsNumber) || last.is(u"import") || line[0].is(u"@")
        || (isHead && std::ranges::none_of(line, [](const SourceToken &token) { return token.is(u":"); })))
        return true;
    // `titl`, and `title = models.CharF`, but not `on_delete = models.CASCADE`
    const QStringList assigned = line.size() > 2 ? dottedName(line.subspan(2)) : QStringList();
    return (!dottedName(line).isEmpty() && !wholeStatements.contains(last.text))
        || (line.size() > 2 && line[1].is(u"=") && assigned.value(0) == u"models" && !assigned.last().isUpper());
}

void readImport(PythonModule &module, SourceTokens line)
{
    PythonImport origin;
    const auto keyword = std::ranges::find_if(line, [](const SourceToken &token) { return token.is(u"import"); });
    if (keyword == line.end())
        return;
    if (keyword != line.begin()) {
        SourceTokens source(line.begin() + 1, keyword);
        for (; !source.empty() && !source[0].isWord(); source = source.subspan(1)) {
            // The first dot stands for the file's own folder and each further one for its parent:
            // in a/b/c.py, `from ..x` starts at a.
            for (qsizetype dot = 0; dot < source[0].text.size(); ++dot)
                origin.folder = QFileInfo(origin.folder.isEmpty() ? module.code.path() : origin.folder).path();
        }
        origin.path = dottedName(source);
    }

    const SourceTokens names(keyword + 1, line.end());
    for (const SourceTokens item : splitAt(startsWith(names, { u"(" }) ? names[0].children : names, u",")) {
        const QList<SourceTokens> sides = splitAt(item, u"as");
        const QStringList name = dottedName(sides.value(0));
        if (item[0].is(u"*"))
            module.starImports << origin;
        else if (sides.size() == 2)
            module.imports.insert(sourceText(sides[1]).toString(), { origin.folder, origin.path + name });
        else if (!name.isEmpty())
            module.imports.insert(name[0], { origin.folder, origin.path + name.first(1) });
    }
}

}

QStringList dottedName(SourceTokens tokens)
{
    QStringList words;
    for (size_t index = 0; index < tokens.size(); ++index) {
        if (index % 2 == 1 ? !tokens[index].is(u".") : !tokens[index].isWord())
            return {};
        if (index % 2 == 0)
            words << tokens[index].text.toString();
    }
    return words;
}

QStringList stringsIn(SourceTokens tokens)
{
    QStringList strings;
    for (const SourceToken &token : tokens) {
        if (token.kind == SourceToken::Kind::string)
            strings << token.value;
        strings << stringsIn(token.children);
    }
    return strings;
}

std::optional<PythonCall> PythonCall::read(SourceTokens tokens)
{
    if (tokens.size() < 2 || !tokens.back().isGroup('('))
        return std::nullopt;
    const bool hasTypeArguments = tokens[tokens.size() - 2].isGroup('[');
    // Type arguments may stand between name and call, as in `ForeignKey["User"](...)`; the flag
    // counts as 1 and drops them too. A chain such as `f().g()` is no dotted name and gives
    // nothing.
    const QStringList callee = dottedName(tokens.first(tokens.size() - 1 - hasTypeArguments));
    if (callee.isEmpty())
        return std::nullopt;
    return PythonCall { callee, SourceArguments(tokens.back().children, u"=") };
}

const PythonClass *PythonClass::innerClass(const QString &innerName) const
{
    const auto found = std::ranges::find(innerClasses, innerName, &PythonClass::name);
    return found == innerClasses.end() ? nullptr : &*found;
}

PythonModule::PythonModule(SourceCode source) : code(std::move(source))
{
    const QList<SourceTokens> lines = splitLines(code.tokens());
    if (!lines.isEmpty() && isUnfinished(lines.last()))
        throw ORMSchemaParserError::parseError(code.path() + ": the last statement is never finished");
    // At any depth, because imports stand under "try" and "if" too.
    for (const SourceTokens line : lines) {
        if (line[0].is(u"import") || line[0].is(u"from"))
            readImport(*this, line);
    }
    bool isDecorated = false;
    visitStatements({ lines.constData(), size_t(lines.size()) }, [&](SourceTokens line, Lines below) {
        if (startsWith(line, { u"class", u"" })) {
            classes.push_back(readClass(*this, line, below));
            classes.back().hasDecorator = isDecorated;
        } else if (const auto assignment = readAssignment(line)) {
            constants.insert(assignment->first, assignment->second);
        }
        // A decorator is a statement of its own before the class. Stacked ones keep the flag set,
        // and any other statement clears it.
        isDecorated = line[0].is(u"@");
    });
    // Only now, because each `push_back` may move the classes in memory. Of two classes with one
    // name, the later wins.
    for (const PythonClass &each : classes)
        classesByName.insert(each.name, &each);
}
