#include "drift/check/eloquent/ProgramRun.h"

#include "platform/text/Characters.h"

namespace eloquent {

constexpr int deepestCalls = 200;
constexpr int mostSteps = 3'000'000;

/// Takes the block, or the one statement, off the front.
static SourceTokens takeBody(SourceTokens &tokens)
{
    if (startsWith(tokens, { u"{" }))
        return std::exchange(tokens, tokens.subspan(1)).front().children;
    const size_t length = std::ranges::find(tokens, QStringView(u";"), &SourceToken::text) - tokens.begin();
    return std::exchange(tokens, tokens.subspan(std::min(length + 1, tokens.size()))).first(length);
}

ProgramRun::ProgramRun(const SourceCode &file, SchemaDraft &schema)
    : m_schema(schema),
      m_evaluator(file.tokens(), schema),
      m_fileName(file.path().section('/', -1))
{
}

QString ProgramRun::reason(const QString &cause) const
{
    return firstCharacters(cause.simplified(), 100) + " in " + m_fileName;
}

void ProgramRun::concede(const Blueprint &blueprint, const QString &cause)
{
    m_schema.concede(blueprint.tableName(), reason(cause));
}

void ProgramRun::restore(const State &earlier)
{
    m_schema = earlier.schema;
    m_evaluator.variables = earlier.variables;
}

void ProgramRun::mergeWith(const State &other)
{
    m_schema.mergeWith(other.schema, reason(m_doubt));
    for (auto &&[name, value] : m_evaluator.variables.asKeyValueRange()) {
        if (other.variables.value(name) != value)
            value = {};
    }
}

Flow ProgramRun::run(SourceTokens tokens, const Scope &scope)
{
    const auto leave = qScopeGuard([this] { --m_depth; });
    ++m_depth;
    while (!tokens.empty()) {
        if (m_depth > deepestCalls || ++m_steps > mostSteps)
            throw Unknowable("calls that go on without end");
        const Flow flow = runNext(tokens, scope);
        if (flow == Flow::perhapsAway) {
            const State left = state();
            const QString doubt = m_doubt;
            run(tokens, scope);
            m_doubt = doubt;
            mergeWith(left);
        }
        if (flow != Flow::on)
            return flow;
    }
    return Flow::on;
}

Flow ProgramRun::runNext(SourceTokens &tokens, const Scope &scope)
{
    for (const auto &[word, flow] : { std::pair { u"return", Flow::outOfMethod },
                                      { u"throw", Flow::intoFailure },
                                      { u"continue", Flow::toNextRound },
                                      { u"break", Flow::outOfLoop } }) {
        if (startsWith(tokens, { word })) {
            tokens = tokens.subspan(1);
            run(takeBody(tokens), scope);
            return flow;
        }
    }
    if (startsWith(tokens, { u"function", u"", u"(" })) {
        tokens = tokens.subspan(Function::read(tokens) ? Function::read(tokens)->tokenCount : 1);
        return Flow::on;
    }
    if (startsWith(tokens, { u"if", u"(" }))
        return runBranches(tokens, scope);
    if (startsWith(tokens, { u"foreach", u"(" }))
        return runLoop(tokens, scope);
    if (startsWith(tokens, { u"while", u"(" }) || startsWith(tokens, { u"for", u"(" })
        || startsWith(tokens, { u"catch", u"(" }))
        return runPerhaps(tokens, scope);
    if (startsWith(tokens, { u"switch", u"(", u"{" }) || startsWith(tokens, { u"match", u"(", u"{" }))
        return runCases(tokens, scope);
    if (const auto closure = Function::read(tokens)) {
        tokens = tokens.subspan(closure->tokenCount);
        runClosure(*closure, {}, scope);
        return Flow::on;
    }
    if (assign(tokens) || runRounds(tokens, scope))
        return Flow::on;

    const QString called = startsWith(tokens, { u"", u"(" }) ? tokens[0].text.toString() : QString();
    if (const Function *own = m_evaluator.method(called.toLower())) {
        const QList<SourceTokens> arguments = splitAt(tokens[1].children, u",");
        tokens = tokens.subspan(2);
        const auto way = [&] {
            runMethod(*own, arguments, scope);
            return Flow::on;
        };
        return runOneOf({ way }, true, "the function " + called + "()");
    }

    // `app('db')` has two tokens.
    const size_t receiver = startsWith(tokens, { u"", u"(" }) ? 2 : 1;
    const CallChain chain(tokens.subspan(receiver));
    if (chain.calls.isEmpty() || !runCall(tokens[receiver - 1], chain, scope)) {
        const QString name = chain.calls.isEmpty() ? tokens[0].text.toString().toLower() : chain.calls.last().name;
        for (size_t index = 0; index < receiver + chain.tokenCount; ++index)
            runInside(tokens.subspan(index), name, scope);
    }
    tokens = tokens.subspan(receiver + chain.tokenCount);
    return Flow::on;
}

bool ProgramRun::assign(SourceTokens &tokens)
{
    const bool isProperty = startsWith(tokens, { u"$this", u"->", u"" });
    const size_t nameLength = isProperty ? 3 : 1;
    const SourceTokens rest = tokens.subspan(std::min(nameLength, tokens.size()));
    if (!tokens[0].text.startsWith('$') || rest.size() < 2)
        return false;
    const QString name = isProperty ? "$this->" + tokens[2].text.toString() : tokens[0].text.toString();
    const auto valueAt = [&](size_t start) {
        const SourceTokens value = rest.subspan(start);
        return m_evaluator.value(
            value.first(std::ranges::find(value, QStringView(u";"), &SourceToken::text) - value.begin()));
    };
    const bool isJoint = rest[1].is(u"=") && QStringView(u".+-*/").contains(rest[0].text);
    if (rest[0].is(u"=")) {
        m_evaluator.variables.insert(name, valueAt(1));
        tokens = rest.subspan(1);
        if (const auto closure = Function::read(tokens)) {
            m_closures.insert(name, *closure);
            tokens = tokens.subspan(closure->tokenCount);
        } else {
            m_closures.remove(name);
        }
    } else if (rest[0].isGroup('[') && rest[1].is(u"=")) {
        Value array = m_evaluator.variables.value(name);
        const auto key
            = rest[0].children.empty() ? QString::number(array.keys.size()) : m_evaluator.text(rest[0].children);
        array.keys << key.value_or("");
        array.values.push_back(valueAt(2));
        m_evaluator.variables.insert(name, array.kind == Value::Kind::array && key ? array : Value());
        tokens = rest.subspan(2);
    } else if (isJoint) {
        const auto before = m_evaluator.text(tokens.first(nameLength)),
                   added
            = m_evaluator.text(rest.subspan(2).first(
                std::ranges::find(rest.subspan(2), QStringView(u";"), &SourceToken::text) - rest.subspan(2).begin()));
        m_evaluator.variables.insert(name,
                                     before && added && rest[0].is(u".") ? Value::ofText(*before + *added) : Value());
        tokens = rest.subspan(2);
    } else {
        return false;
    }
    return true;
}

Flow ProgramRun::runEach(const Value &list, const std::function<Flow(const QString &key, const Value &value)> &round,
                         const QString &doubt)
{
    if (list.kind != Value::Kind::array)
        return runOneOf({ [&] { return round({}, {}); } }, true, doubt);
    QList<State> left;
    Flow flow = Flow::on;
    for (size_t index = 0; index < list.values.size(); ++index) {
        flow = round(list.keys[qsizetype(index)], list.values[index]);
        if (flow == Flow::perhapsAway)
            left << state();
        else if (flow != Flow::on && flow != Flow::toNextRound)
            break;
    }
    for (const State &each : std::as_const(left))
        mergeWith(each);
    if (flow == Flow::outOfMethod || flow == Flow::intoFailure)
        return flow;
    return left.isEmpty() ? Flow::on : Flow::perhapsAway;
}

Flow ProgramRun::runLoop(SourceTokens &tokens, const Scope &scope)
{
    const SourceToken &head = tokens[1];
    const QList<SourceTokens> sides = splitAt(head.children, u"as");
    tokens = tokens.subspan(2);
    const SourceTokens body = takeBody(tokens);
    const QList<SourceTokens> names = splitAt(sides.value(1), u"=>");
    const auto round = [&](const QString &key, const Value &value) {
        if (names.size() > 1)
            set(names.first(), key.isNull() ? Value() : Value::ofText(key));
        if (!names.isEmpty())
            set(names.last(), value);
        return run(body, scope);
    };
    return runEach(m_evaluator.value(sides.value(0)), round, "the loop over " + sourceText(sides.value(0)).toString());
}

void ProgramRun::set(SourceTokens target, const Value &value)
{
    if (target.size() == 1 && target[0].isGroup('[')) {
        const QList<SourceTokens> items = splitAt(target[0].children, u",");
        for (qsizetype index = 0; index < items.size(); ++index) {
            const QList<SourceTokens> sides = splitAt(items[index], u"=>");
            const auto key = sides.size() > 1 ? m_evaluator.text(sides[0]) : QString::number(index);
            set(sides.last(), key ? value.at(*key) : Value());
        }
    } else if (!target.empty()) {
        m_evaluator.variables.insert(target.back().text.toString(), value);
    }
}

bool ProgramRun::runRounds(SourceTokens &tokens, const Scope &scope)
{
    const size_t start = startsWith(tokens, { u"collect", u"(" }) ? 2 : 1;
    const CallChain chain(tokens.subspan(std::min(start, tokens.size())));
    for (qsizetype index = 0; index < chain.calls.size(); ++index) {
        const auto closure = Function::read(chain.calls[index].arguments.at(0));
        if (chain.calls[index].name != u"each" || !closure)
            continue;
        const Value list = m_evaluator.value(tokens.first(start + size_t(index) * 3));
        if (list.kind != Value::Kind::array)
            return false;
        runEach(list,
                [&](const QString &key, const Value &value) {
                    return runFunction(*closure, { value, Value::ofText(key) }, scope);
                },
                {});
        tokens = tokens.subspan(start + chain.tokenCount);
        return true;
    }
    return false;
}

Flow ProgramRun::runFunction(const Function &closure, const QList<Value> &arguments, const Scope &scope)
{
    const QHash<QString, Value> before = m_evaluator.variables;
    for (qsizetype index = 0; !closure.parameter(index).isEmpty(); ++index)
        m_evaluator.variables.insert(closure.parameter(index).toString(), arguments.value(index));
    run(closure.body, scope);
    if (!closure.sharesVariables)
        m_evaluator.variables = before;
    return Flow::on;
}

void ProgramRun::runMethod(const Function &method, const QList<SourceTokens> &arguments, const Scope &scope)
{
    const qsizetype place = scope.blueprint ? placeOf(scope.variable, arguments) : -1;
    QList<Value> values;
    for (const SourceTokens argument : arguments)
        values << m_evaluator.value(argument);
    const QHash<QString, Value> before = m_evaluator.variables;
    m_evaluator.enter(method, values);
    run(method.body, { place < 0 ? nullptr : scope.blueprint, method.parameter(place) });
    QHash<QString, Value> after = before;
    for (const auto &[name, value] : std::as_const(m_evaluator.variables).asKeyValueRange()) {
        if (name.startsWith(u"$this->"))
            after.insert(name, value);
    }
    m_evaluator.variables = after;
}

void ProgramRun::runClosure(const Function &closure, const QList<Value> &arguments, const Scope &scope)
{
    const Scope inside { scope.blueprint, scope.variable };
    runOneOf({ [&] { return runFunction(closure, arguments, inside); } }, !scope.runsClosures, "code that may not run");
}

void ProgramRun::runInside(SourceTokens tokens, const QString &call, const Scope &scope)
{
    if (tokens.empty() || tokens[0].children.empty())
        return;
    static const QStringList sureCalls { "transaction", "tap", "unguarded", "retry", "call_user_func" };
    const bool areArguments = tokens[0].isGroup('(') && !startsWith(tokens, { u"(", u"{" });
    if (scope.blueprint && areArguments && placeOf(scope.variable, splitAt(tokens[0].children, u",")) >= 0) {
        concede(*scope.blueprint, "code that is handed " + scope.variable.toString());
        scope.blueprint->forgetWhatMayChange(call);
    }
    run(tokens[0].children,
        { scope.blueprint, scope.variable, sureCalls.contains(call) || call.startsWith(u"without") });
}

qsizetype ProgramRun::placeOf(QStringView variable, const QList<SourceTokens> &arguments)
{
    const auto found = std::ranges::find(arguments, variable, sourceText);
    return found == arguments.end() ? -1 : found - arguments.begin();
}

Flow ProgramRun::runOneOf(const QList<std::function<Flow()>> &ways, bool orNone, const QString &doubt)
{
    if (ways.size() + orNone == 1)
        return ways.isEmpty() ? Flow::on : ways.first()();
    m_steps += int(m_schema.tables.size()); // a copy of the draft is no small step
    const State before = state();
    std::optional<State> outcome = orNone ? std::optional(before) : std::nullopt;
    bool mayLeave = false;
    for (const auto &way : ways) {
        restore(before);
        const Flow flow = way();
        if (flow == Flow::intoFailure)
            continue;
        mayLeave |= flow != Flow::on;
        m_doubt = doubt;
        if (outcome)
            mergeWith(*outcome);
        outcome = state();
    }
    if (!outcome)
        return Flow::intoFailure;
    restore(*outcome);
    return mayLeave ? Flow::perhapsAway : Flow::on;
}

Flow ProgramRun::runBranches(SourceTokens &tokens, const Scope &scope)
{
    QList<std::function<Flow()>> ways;
    QStringView doubt;
    bool isSettled = false;
    const auto add = [&](SourceTokens body) { ways << [this, body, &scope] { return run(body, scope); }; };
    for (size_t keywords = 1; keywords > 0;) {
        const SourceToken &condition = tokens[keywords];
        tokens = tokens.subspan(keywords + 1);
        const SourceTokens body = takeBody(tokens);
        if (const auto holds = m_evaluator.holds(condition.children); !isSettled && holds != false) {
            add(body);
            isSettled = holds.has_value();
            doubt = doubt.isEmpty() && !holds ? condition.text : doubt;
        }
        keywords = startsWith(tokens, { u"elseif", u"(" }) ? 1 : startsWith(tokens, { u"else", u"if", u"(" }) ? 2 : 0;
    }
    if (startsWith(tokens, { u"else" })) {
        tokens = tokens.subspan(1);
        if (const SourceTokens body = takeBody(tokens); !isSettled)
            add(body);
        isSettled = true;
    }
    return runOneOf(ways, !isSettled, "the condition " + doubt.toString());
}

Flow ProgramRun::runPerhaps(SourceTokens &tokens, const Scope &scope)
{
    const QString doubt = "the code behind " + sourceText(tokens.first(2)).toString();
    tokens = tokens.subspan(2);
    const SourceTokens body = takeBody(tokens);
    return runOneOf({ [&] { return run(body, scope); } }, true, doubt);
}

Flow ProgramRun::runCases(SourceTokens &tokens, const Scope &scope)
{
    const bool isMatch = tokens[0].is(u"match");
    const SourceToken &subject = tokens[1];
    const SourceTokens body = tokens[2].children;
    tokens = tokens.subspan(3);

    struct Case {
        QList<SourceTokens> labels;
        SourceTokens body;
    };
    QList<Case> cases;
    if (isMatch) {
        for (const SourceTokens arm : armsOf(body)) {
            const size_t arrow = std::ranges::find(arm, QStringView(u"=>"), &SourceToken::text) - arm.begin();
            if (arrow < arm.size())
                cases << Case { splitAt(arm.first(arrow), u","), arm.subspan(arrow + 1) };
        }
    } else {
        for (size_t index = 0; index < body.size(); ++index) {
            const SourceTokens rest = body.subspan(index);
            const size_t colon = std::ranges::find(rest, QStringView(u":"), &SourceToken::text) - rest.begin();
            if ((rest[0].is(u"case") || startsWith(rest, { u"default", u":" })) && colon < rest.size())
                cases << Case { { rest[0].is(u"case") ? rest.subspan(1, colon - 1) : rest.first(1) },
                                rest.subspan(colon + 1) };
        }
    }

    const Value wanted = m_evaluator.value(subject.children);
    QList<std::function<Flow()>> ways;
    bool isSettled = false;
    const auto add = [&](const Case &each) {
        ways << [this, each, &scope] {
            const Flow flow = run(each.body, scope);
            return flow == Flow::outOfLoop ? Flow::on : flow;
        };
    };
    const auto isDefault = [](const Case &each) { return sourceText(each.labels.value(0)) == u"default"; };
    for (const Case &each : std::as_const(cases)) {
        for (const SourceTokens label : each.labels) {
            const Value value = m_evaluator.value(label);
            const bool isKnown
                = wanted.kind != Value::Kind::unknown && value.kind != Value::Kind::unknown && !isSettled;
            if (isSettled || isDefault(each) || (isKnown && value.text != wanted.text))
                continue;
            add(each);
            isSettled = isKnown;
            break;
        }
    }
    if (const auto usual = std::ranges::find_if(cases, isDefault); usual != cases.end() && !isSettled) {
        add(*usual);
        isSettled = true;
    }
    return runOneOf(ways, !isSettled, "the condition " + subject.text.toString());
}

QList<SourceTokens> ProgramRun::armsOf(SourceTokens body)
{
    QList<SourceTokens> arms;
    bool isOpen = false;
    for (const SourceTokens piece : splitAt(body, u",")) {
        if (isOpen)
            arms.last() = { arms.last().begin(), piece.end() };
        else
            arms << piece;
        isOpen = std::ranges::find(piece, QStringView(u"=>"), &SourceToken::text) == piece.end();
    }
    return arms;
}

}
