/*
 * Evaluates expressions of Python, JavaScript and Ruby configurations from their tokens, and keeps
 * the names a script has assigned. `evaluate` splits an expression at its loosest operator and
 * calls itself for the sides, until single operands are left for `evaluateOperand`. What cannot be
 * worked out becomes unknown instead of an error; only the budget in `Reading` ends the whole
 * reading. An unknown value may carry its dotted name as text, by which calls and the environment
 * are recognised. Objects share their members, so a change made through one value shows in the
 * others that hold the same object.
 */
#include "cli/reader/Scope.h"

#include "cli/ProjectFolder.h"
#include "cli/reader/KnownCalls.h"

#include <QFileInfo>
#include <QScopedValueRollback>
#include <set>

namespace reader {

static constexpr int deepestExpression = 200;
/// `a = a + a`, line after line, must not fill the memory.
static constexpr qsizetype longestText = 1 << 16;

Scope::Scope(Reading &reading, const QString &file) : m_reading(reading)
{
    // Every scope gets both names, whatever its language, so scripts can build paths from their
    // own place.
    const QString path = reading.folder.absolutePath(file);
    assign("__file__", Value::ofText(path));
    assign("__dirname", Value::ofText(QFileInfo(path).path()));
}

Value Scope::evaluate(Tokens tokens)
{
    const QScopedValueRollback depth(m_depth, m_depth + 1);
    // Each nested call counts its tokens again, so deeply repeated work uses up the budget as
    // well.
    m_reading.countSteps(tokens.size());
    // Functions, comprehensions and bare lists are not worked out. Only tokens of this level are
    // searched, so a comma inside brackets does no harm.
    if (tokens.empty() || m_depth > deepestExpression
        || find(tokens, { u"=>", u"lambda", u"for", u"," }) < tokens.size())
        return {};
    // Goes from the loosest binding to the tightest. A level gives nothing if its operator is
    // absent, while an unknown value is an answer and ends the search.
    for (const auto level : { &Scope::evaluateConditional, &Scope::evaluateLogic, &Scope::evaluateComparison,
                              &Scope::evaluateArithmetic }) {
        if (const auto value = (this->*level)(tokens))
            return *value;
    }
    // `!` binds tighter than all the levels above, so `!a || b` has been split at `||` before it
    // gets here.
    return tokens.front().is(u"!") ? negated(evaluate(tokens.subspan(1))) : evaluateOperand(tokens);
}

void Scope::assign(Tokens target, const Value &value)
{
    if (target.empty())
        return;
    const Token &last = target.back();
    if (target.size() == 1 && last.isWord()) {
        assign(last.text, value);
    } else if (target.size() > 2 && target[target.size() - 2].is(u".")) {
        assignMember(target.first(target.size() - 2), Value::ofText(last.text), value);
    } else if (target.size() > 1 && last.isGroup('[')) {
        assignMember(target.first(target.size() - 1), evaluate(last.children), value);
    }
}

void Scope::assignMember(Tokens owner, const Value &key, const Value &value)
{
    const Value object = evaluate(owner);
    // With a key that cannot be told, any member may have been replaced, so the object as a whole
    // is opened.
    if (!key.isTextOrNumber())
        return object.merge({});
    if (!object.isUnknown())
        return object.set(key.text, value);
    if (namesEnvironment(object.text))
        return m_reading.setVariable(key.text, value);

    // A name in capitals is a setting of its own; any other may be a loop's or a function's name for one.
    const QString &name = owner.front().text;
    // In `for db in DATABASES.values(): db["HOST"] = x` the owner is unknown and may be any
    // object, so HOST becomes unknown in all that the names reach. If the first name of the owner
    // is a known object, only those below it are affected.
    if (const Value root = evaluate(owner.first(1)); root.members)
        forgetMemberBelow(root, key.text);
    else if (name != name.toUpper() && name != "this")
        forgetMemberBelow(m_names, key.text);
}

void Scope::forgetMemberBelow(const Value &root, const QString &key)
{
    // Each object is visited once, however often it is shared, so a cycle ends. The root itself is
    // changed only if it can be reached from within.
    std::set<std::shared_ptr<Value::Members>> reached;
    for (std::vector open { root.members }; !open.empty();) {
        const auto members = open.back();
        open.pop_back();
        m_reading.countSteps(members->byKey.size());
        for (const auto &[name, value] : members->byKey) {
            if (value.members && reached.insert(value.members).second)
                open.push_back(value.members);
        }
    }
    // Set after the walk, so that no map changes while it is being read. Objects that lacked the
    // key get it as unknown, since they may have it now.
    for (const auto &members : reached)
        members->byKey[key] = {};
}

void Scope::forgetAfterCall(Tokens callee, const Token &arguments)
{
    // These are taken to leave their arguments as they are; without this, printing a setting would
    // make it uncertain.
    if (find(callee.first(1), { u"console", u"print", u"pprint", u"logger", u"logging", u"Object" }) == 0)
        return;
    const Value given = evaluateMembers(arguments);
    if (callee.size() > 2 && callee[callee.size() - 2].is(u".")) {
        const Tokens owner = callee.first(callee.size() - 2);
        // Both change at most the one key they are given, so the other members stay known.
        if (callee.back().is(u"setdefault") || callee.back().is(u"pop"))
            return assignMember(owner, given["0"], {});
        evaluate(owner).merge({});
    }
    // The function may have changed any object it was handed.
    for (const auto &[name, argument] : given.members->byKey)
        argument.merge({});
}

void Scope::assign(const QString &name, Value value)
{
    // So that `env` is still recognised after `env = environ.Env()`.
    if (value.isUnknown() && value.text.isEmpty())
        value.text = name;
    m_names.set(name, std::move(value));
}

std::optional<bool> Scope::isTrue(const Value &value) const
{
    // In Ruby, 0 and empty text are true; just nil and false are not.
    const bool isAlwaysTrue = m_language == Language::ruby;
    switch (value.kind) {
    case Value::Kind::unknown: return std::nullopt;
    case Value::Kind::none: return false;
    case Value::Kind::boolean: return !value.text.isEmpty();
    case Value::Kind::number: return isAlwaysTrue || value.text != "0";
    case Value::Kind::text: return isAlwaysTrue || !value.text.isEmpty();
    default:
        if (m_language != Language::python || !value.members->byKey.empty())
            return true;
        // An empty Python container is false, but an open one may hold members that are not
        // listed.
        return value.members->isOpen ? std::nullopt : std::optional(false);
    }
}

// Serves objects, lists and call arguments alike: named entries go under their names, the others
// under "0", "1" and so on. `f(a, b=c)` gives "0" and "b".
Value Scope::evaluateMembers(const Token &group)
{
    m_reading.countObject();
    const bool isObject = group.isGroup('{');
    const Value result = Value::object();
    int position = 0;
    for (const Tokens entry : split(group.children, u",")) {
        const Token &first = entry.front();
        if (first.is(u"...") || first.is(u"**") || first.is(u"*")) {
            // How many items a spread adds to a list is not worked out, so the positions after it
            // are uncertain. In an object, its members are merged in.
            result.merge(group.isGroup('[') || first.is(u"*") ? Value {} : evaluate(entry.subspan(1)));
        } else if (entry.size() > 2 && entry[1].is(isObject ? u":" : u"=")) {
            const bool isComputed = isObject && m_language == Language::python;
            // Python evaluates its keys, so `{HOST: 1}` uses the value of HOST. Elsewhere the word
            // itself is the key, unless JavaScript puts it in brackets.
            const Value key = first.isGroup('[') ? evaluate(first.children)
                : isComputed                     ? evaluate(entry.first(1))
                                                 : Value::ofText(first.text);
            key.isTextOrNumber() ? result.set(key.text, evaluate(entry.subspan(2))) : result.merge({});
        } else if (!isObject) {
            result.set(QString::number(position++), evaluate(entry));
        } else if (m_language == Language::javaScript) {
            const bool hasModifier = entry.size() > 1 && entry[1].isWord(); // get host() { … }
            // `{ host }` stands for `host: host`, while a method such as `host() { … }` gives an
            // unknown member.
            result.set(entry[hasModifier].text, entry.size() == 1 ? evaluate(entry) : Value {});
        } else {
            result.merge({});
        }
    }
    return result;
}

std::optional<Value> Scope::evaluateConditional(Tokens tokens)
{
    const bool isPython = m_language == Language::python;
    const QStringView opening = isPython ? u"if" : u"?";
    const size_t first = find(tokens, { opening });
    if (first == tokens.size())
        return std::nullopt;
    size_t second = first + 1;
    for (int open = 1; second < tokens.size(); ++second) {
        // Counts nested conditionals to find the matching mark: in `a ? b ? 1 : 2 : 3` the count
        // goes 1, 2, 1, 0 and stops at the last colon.
        open += tokens[second].is(opening) - tokens[second].is(isPython ? u"else" : u":");
        if (open == 0)
            break;
    }
    if (second == tokens.size())
        return Value {};
    const Tokens front = tokens.first(first);
    const Tokens middle = tokens.subspan(first + 1, second - first - 1);
    const auto holds = isTrue(evaluate(isPython ? middle : front));
    // Only the chosen side is evaluated. Python writes the condition in the middle, JavaScript at
    // the front.
    return !holds ? Value {} : evaluate(!*holds ? tokens.subspan(second + 1) : isPython ? front : middle);
}

std::optional<Value> Scope::evaluateLogic(Tokens tokens)
{
    // "Or" is looked for first because it binds looser: `a && b || c` has to be split at `||`.
    size_t at = find(tokens, { u"||", u"or", u"??" });
    const bool isOr = at < tokens.size();
    if (!isOr)
        at = find(tokens, { u"&&", u"and" });
    // Looked at only when no "and" or "or" is left, so `not a and b` negates just `a`.
    if (at == tokens.size())
        return tokens.front().is(u"not") ? std::optional(negated(evaluate(tokens.subspan(1)))) : std::nullopt;

    const Value left = evaluate(tokens.first(at));
    const auto holds = isTrue(left);
    if (!holds)
        return Value { .problem = left.problem };
    const bool decides = tokens[at].is(u"??") ? !left.isNone() : *holds == isOr;
    return decides ? left : evaluate(tokens.subspan(at + 1));
}

std::optional<Value> Scope::evaluateComparison(Tokens tokens)
{
    const size_t at = find(tokens, { u"==", u"===", u"!=", u"!==", u"is", u"not", u"in" });
    if (at + 1 >= tokens.size())
        return std::nullopt;
    // `is not` and `not in` take two tokens; both are skipped before the right side, and the
    // result is negated at the end.
    const bool hasTwoWords = tokens[at].is(u"not") || tokens[at + 1].is(u"not");
    const Value left = evaluate(tokens.first(at));
    const Value right = evaluate(tokens.subspan(at + 1 + hasTwoWords));

    Value result;
    if (!tokens[at].is(u"in") && !tokens[at].is(u"not")) {
        // Different kinds, such as 1 and "1", compare differently between languages and stay
        // unknown, except that none equals nothing but none. Two containers are not compared
        // either.
        const bool areComparable = left.kind == right.kind || left.isNone() || right.isNone();
        if (areComparable && !left.isUnknown() && !right.isUnknown() && !(left.members && right.members))
            result = Value::ofBoolean(left.kind == right.kind && left.text == right.text);
    } else if (left.kind != Value::Kind::text) {
        return result;
    } else if (right.kind == Value::Kind::text) {
        result = Value::ofBoolean(right.text.contains(left.text));
    } else if (right.kind == Value::Kind::list) {
        const auto &items = right.members->byKey;
        // One unknown item could be the one looked for, so it prevents even a "yes".
        if (!right.members->isOpen && std::ranges::none_of(items, [](auto &item) { return item.second.isUnknown(); }))
            result = Value::ofBoolean(
                std::ranges::any_of(items, [&](auto &item) { return item.second.text == left.text; }));
    } else if (const Value found = member(right, left); !found.isUnknown()) {
        // Also answers `"A" in os.environ`, where a variable that is not set comes back as none.
        result = Value::ofBoolean(!found.isNone());
    }
    return hasTwoWords || tokens[at].text.startsWith('!') ? negated(result) : result;
}

std::optional<Value> Scope::evaluateArithmetic(Tokens tokens)
{
    const size_t plus = find(tokens, { u"+" });
    // `+` binds looser than `/`, so it is split first. The side behind it is evaluated as a whole
    // by the same rules.
    const size_t at = plus < tokens.size() ? plus : find(tokens, { u"/" });
    if (at == tokens.size())
        return std::nullopt;
    const Tokens rest = tokens.subspan(at + 1);
    const Value right = evaluate(rest);
    // The sign belongs to the first operand alone, but `rest` reaches to the end: `+a + b` would
    // be read as `+(a + b)`, so it is left unknown.
    if (at == 0) // +process.env.PORT
        return find(rest, { u"+" }) == rest.size() ? asNumber(right) : Value {};
    const Value left = evaluate(tokens.first(at));
    // Sums and quotients are not calculated; `+` joins text and `/` joins paths, as with `BASE_DIR
    // / "db.sqlite3"`.
    if (left.kind == Value::Kind::number)
        return Value {};
    return at == plus ? joined(left, right) : joinedPath({ left, right });
}

// Starts from the first token and applies what follows from left to right: members, calls, indexes
// and adjacent text.
Value Scope::evaluateOperand(Tokens tokens)
{
    Value value = evaluateAtom(tokens.front());
    for (size_t at = 1; at < tokens.size(); ++at) {
        const Token &token = tokens[at];
        // Moves `at` on to the argument list only if there is one; otherwise the name before it is
        // a plain member.
        const auto takeArguments = [&]() -> std::optional<Value> {
            size_t list = at + 1;
            if (list < tokens.size() && tokens[list].is(u"<")) // get<string>("HOST")
                list += find(tokens.subspan(list), { u">" }) + 1;
            if (list >= tokens.size() || !tokens[list].isGroup('('))
                return std::nullopt;
            const Value arguments = evaluateMembers(tokens[at = list]);
            // The block in Ruby's `ENV.fetch("A") { "b" }` is its default, so it is stored under
            // the key that `callFunction` reads.
            if (m_language == Language::ruby && at + 1 < tokens.size() && tokens[at + 1].isGroup('{'))
                arguments.set("default", evaluate(tokens[++at].children));
            return arguments;
        };
        // What follows is a type and does not change the value.
        if (token.is(u"as") || token.is(u"satisfies"))
            break;
        if (token.is(u"!"))
            continue;
        if ((token.is(u".") || token.is(u"?.")) && at + 1 < tokens.size()) {
            const QString name = tokens[++at].text;
            const auto arguments = takeArguments();
            // Known values are asked by method, even without parentheses, as in `path.parent`. An
            // unknown owner lends its text to the function's name, such as `os.environ` to
            // `os.environ.get`.
            if (!value.isUnknown() && (arguments || !value.members))
                value = callMethod(value, name, arguments.value_or(Value::object()));
            else if (arguments)
                value = callFunction(value.text + '.' + name, *arguments, m_reading);
            else
                value = member(value, Value::ofText(name));
        } else if (token.isGroup('(') && value.isUnknown()) {
            const bool givesNames = value.text == "locals" || value.text == "globals";
            // Gives the names themselves and not a copy, so that `globals()["A"] = 1` assigns a
            // name.
            value = givesNames ? m_names : callFunction(value.text, evaluateMembers(token), m_reading);
        } else if (token.isGroup('[')) {
            value = member(value, evaluate(token.children));
            // In Python a missing key raises an exception here, so the value cannot simply count
            // as none.
            if (m_language == Language::python && !value.problem.isEmpty())
                value = required(value);
        } else if (token.kind == Token::Kind::text || token.kind == Token::Kind::textWithInsertions) {
            // Python joins neighbouring strings: `"a" "b"` is "ab".
            value = joined(value, evaluateAtom(token));
        } else {
            return {};
        }
    }
    return value;
}

Value Scope::evaluateAtom(const Token &token)
{
    switch (token.kind) {
    case Token::Kind::symbol: return {};
    case Token::Kind::number: return { Value::Kind::number, token.text };
    case Token::Kind::text: return Value::ofText(token.text);
    case Token::Kind::textWithInsertions: {
        Value text = Value::ofText({});
        for (const Token &part : token.children)
            text = joined(text, part.kind == Token::Kind::text ? Value::ofText(part.text) : evaluate(part.children));
        return text;
    }
    case Token::Kind::group: {
        // Parentheses without a comma only group an expression; with one they form a list.
        if (token.isGroup('(') && find(token.children, { u"," }) == token.children.size())
            return evaluate(token.children);
        Value members = evaluateMembers(token);
        members.kind = token.isGroup('{') ? Value::Kind::object : Value::Kind::list;
        return members;
    }
    case Token::Kind::word: break;
    }
    if (QStringList { "null", "undefined", "None", "nil" }.contains(token.text))
        return Value::none();
    if (QStringList { "true", "True", "false", "False" }.contains(token.text))
        return Value::ofBoolean(token.text.toLower() == "true");
    const auto found = m_names.members->byKey.find(token.text);
    // A name not assigned so far stays unknown but keeps its text, from which `member` builds
    // dotted names.
    return found != m_names.members->byKey.end() ? found->second : Value { .text = token.text };
}

Value Scope::negated(const Value &value) const
{
    const auto holds = isTrue(value);
    return holds ? Value::ofBoolean(!*holds) : Value {};
}

Value Scope::joined(const Value &left, const Value &right) const
{
    for (const Value *part : { &left, &right }) {
        // Ruby inserts nil as empty text. Otherwise a part that is neither text nor number makes
        // the whole unknown and passes on its problem.
        if (!part->isTextOrNumber() && !(part->isNone() && m_language == Language::ruby))
            return { .problem = part->problem };
    }
    return left.text.size() + right.text.size() > longestText ? Value {} : Value::ofText(left.text + right.text);
}

Value Scope::member(const Value &owner, const Value &key) const
{
    if (!key.isTextOrNumber())
        return {};
    if (!owner.isUnknown() || owner.text.isEmpty())
        return owner[key.text];
    // A variable that is not set therefore gives unknown here, not none.
    if (owner.text == "env" && m_language == Language::javaScript) // the project's own, which may have defaults
        return required(m_reading.variable(key.text));
    if (namesEnvironment(owner.text))
        return m_reading.variable(key.text);
    // From `os` and `environ` comes "os.environ". Keeping the last 100 characters of the owner
    // stops long chains from growing the text without limit.
    return { .text = owner.text.right(100) + '.' + key.text };
}

}
