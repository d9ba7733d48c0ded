#include "drift/check/eloquent/MigrationReplay.h"

#include "drift/check/eloquent/Blueprint.h"
#include "drift/check/eloquent/RawStatement.h"
#include "platform/text/Characters.h"

#include <functional>

namespace eloquent {

namespace {

constexpr int deepestCalls = 200;
constexpr int mostSteps = 3'000'000;

bool isSchemaFacade(const SourceToken &token) { return token.is(u"Schema") || token.text.endsWith(u"\\Schema"); }

/// Takes the block, or the one statement, off the front.
SourceTokens takeBody(SourceTokens &tokens)
{
    if (startsWith(tokens, { u"{" }))
        return std::exchange(tokens, tokens.subspan(1)).front().children;
    const size_t length = std::ranges::find(tokens, QStringView(u";"), &SourceToken::text) - tokens.begin();
    return std::exchange(tokens, tokens.subspan(std::min(length + 1, tokens.size()))).first(length);
}

/// Where a piece of code leads.
enum class Flow { on, toNextRound, outOfLoop, outOfMethod, intoFailure, perhapsAway };

/// Where the replay stands.
struct Scope {
    /// Inside a table's closure, with the variable that holds it there.
    Blueprint *blueprint = nullptr;
    QStringView variable = {};
    /// Whoever gets the closures that stand here surely calls them, and once.
    bool runsClosures = false;
};

/// Runs a migration on the draft. Where it cannot know which way the program goes, it goes every way, and what is the
/// same at the end of all stays.
class Replay {
public:
    Replay(const SourceCode &file, SchemaDraft &schema)
        : m_schema(schema),
          m_evaluator(file.tokens(), schema),
          m_fileName(file.path().section('/', -1))
    {
        if (const Function *constructor = m_evaluator.method("__construct"))
            run(constructor->body, {});
        const Function *up = m_evaluator.method("up");
        const auto migrate = [&] { return run(up ? up->body : file.tokens(), {}); };
        const bool mayRunElsewhere = m_evaluator.declares("$connection") || m_evaluator.method("getconnection");
        if (mayRunElsewhere || m_evaluator.method("shouldrun"))
            runOneOf({ migrate }, true, mayRunElsewhere ? "the connection that is named" : "the condition shouldRun()");
        else
            migrate();
    }

private:
    struct State {
        SchemaDraft schema;
        QHash<QString, Value> variables;
    };

    QString reason(const QString &cause) const
    {
        return firstCharacters(cause.simplified(), 100) + " in " + m_fileName;
    }

    State state() const { return { m_schema, m_evaluator.variables }; }
    void restore(const State &earlier)
    {
        m_schema = earlier.schema;
        m_evaluator.variables = earlier.variables;
    }
    void mergeWith(const State &other)
    {
        m_schema.mergeWith(other.schema, reason(m_doubt));
        for (auto &&[name, value] : m_evaluator.variables.asKeyValueRange()) {
            if (other.variables.value(name) != value)
                value = {};
        }
    }

    Flow run(SourceTokens tokens, const Scope &scope)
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

    /// Takes what it runs off the front.
    Flow runNext(SourceTokens &tokens, const Scope &scope)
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

    /// Takes the left side of an assignment off the front; what the right side does comes next.
    bool assign(SourceTokens &tokens)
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
                       added = m_evaluator.text(rest.subspan(2).first(
                           std::ranges::find(rest.subspan(2), QStringView(u";"), &SourceToken::text)
                           - rest.subspan(2).begin()));
            m_evaluator.variables.insert(
                name, before && added && rest[0].is(u".") ? Value::ofText(*before + *added) : Value());
            tokens = rest.subspan(2);
        } else {
            return false;
        }
        return true;
    }

    /// Runs the code as often as it may surely run, which for an unknown list is perhaps not at all.
    Flow runEach(const Value &list, const std::function<Flow(const QString &key, const Value &value)> &round,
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

    Flow runLoop(SourceTokens &tokens, const Scope &scope)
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
        return runEach(m_evaluator.value(sides.value(0)), round,
                       "the loop over " + sourceText(sides.value(0)).toString());
    }

    /// `[$a, 'b' => $b]` takes an array apart.
    void set(SourceTokens target, const Value &value)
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

    /// `collect(…)->each(function …)`
    bool runRounds(SourceTokens &tokens, const Scope &scope)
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

    /// With the variables around it, as far as it may see them.
    Flow runFunction(const Function &closure, const QList<Value> &arguments, const Scope &scope)
    {
        const QHash<QString, Value> before = m_evaluator.variables;
        for (qsizetype index = 0; !closure.parameter(index).isEmpty(); ++index)
            m_evaluator.variables.insert(closure.parameter(index).toString(), arguments.value(index));
        run(closure.body, scope);
        if (!closure.sharesVariables)
            m_evaluator.variables = before;
        return Flow::on;
    }

    /// One that is handed to code of which nobody knows what it does with it.
    void runClosure(const Function &closure, const QList<Value> &arguments, const Scope &scope)
    {
        const Scope inside { scope.blueprint, scope.variable };
        runOneOf({ [&] { return runFunction(closure, arguments, inside); } }, !scope.runsClosures,
                 "code that may not run");
    }

    /// What the first token holds: a block, or the arguments of a call that is none of ours.
    void runInside(SourceTokens tokens, const QString &call, const Scope &scope)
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

    static qsizetype placeOf(QStringView variable, const QList<SourceTokens> &arguments)
    {
        const auto found = std::ranges::find(arguments, variable, sourceText);
        return found == arguments.end() ? -1 : found - arguments.begin();
    }

    /// Runs each way from the same start. `orNone` when perhaps none of them is gone.
    Flow runOneOf(const QList<std::function<Flow()>> &ways, bool orNone, const QString &doubt)
    {
        if (ways.size() + orNone == 1)
            return ways.isEmpty() ? Flow::on : ways.first()();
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

    /// Takes an `if` with all its branches off the front.
    Flow runBranches(SourceTokens &tokens, const Scope &scope)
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
            keywords = startsWith(tokens, { u"elseif", u"(" }) ? 1
                : startsWith(tokens, { u"else", u"if", u"(" }) ? 2
                                                               : 0;
        }
        if (startsWith(tokens, { u"else" })) {
            tokens = tokens.subspan(1);
            if (const SourceTokens body = takeBody(tokens); !isSettled)
                add(body);
            isSettled = true;
        }
        return runOneOf(ways, !isSettled, "the condition " + doubt.toString());
    }

    /// A loop of unknown length, or what is done about a failure.
    Flow runPerhaps(SourceTokens &tokens, const Scope &scope)
    {
        const QString doubt = "the code behind " + sourceText(tokens.first(2)).toString();
        tokens = tokens.subspan(2);
        const SourceTokens body = takeBody(tokens);
        return runOneOf({ [&] { return run(body, scope); } }, true, doubt);
    }

    /// Takes a `switch` or a `match` off the front.
    Flow runCases(SourceTokens &tokens, const Scope &scope)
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

    /// Several labels of one arm have commas between them too.
    static QList<SourceTokens> armsOf(SourceTokens body)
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

    void concede(const Blueprint &blueprint, const QString &cause)
    {
        m_schema.concede(blueprint.tableName(), reason(cause));
    }

    /// False for a call that says nothing about tables.
    bool runCall(const SourceToken &receiver, const CallChain &chain, const Scope &scope)
    {
        const MethodCall &head = chain.head();
        if (scope.blueprint && receiver.is(scope.variable)) {
            const auto closure = Function::read(head.arguments.at(1));
            if (closure && head.name == u"after")
                runFunction(*closure, {}, { scope.blueprint, closure->parameter(0) });
            else
                applyToTable(*scope.blueprint, chain);
            return true;
        }
        const bool isOwn = receiver.is(u"$this") || receiver.is(u"self") || receiver.is(u"static");
        if (const Function *method = m_evaluator.method(head.name); isOwn && chain.calls.size() == 1 && method) {
            runMethod(*method, head.arguments.positional, scope);
            return true;
        }
        if (isSchemaFacade(receiver)) {
            // `Schema::connection(config('database.default'))` is this one.
            const bool isHere = chain.calls.size() == 2 && head.name == u"connection"
                && m_evaluator.isThisConnection(head.arguments.at(0, u"name"));
            if (runSchemaCall(isHere ? chain.calls[1] : head))
                return true;
        }
        return runStatement(chain) || runElsewhere(chain);
    }

    void applyToTable(Blueprint &blueprint, const CallChain &chain)
    {
        try {
            blueprint.apply(chain);
        } catch (const Unknowable &error) {
            concede(blueprint, errorMessage(error));
            blueprint.forgetWhatMayChange(chain);
        }
    }

    void runMethod(const Function &method, const QList<SourceTokens> &arguments, const Scope &scope)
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

    bool runStatement(const CallChain &chain)
    {
        static const QStringList methods { "statement", "unprepared", "affectingstatement", "exec", "update" };
        for (const MethodCall &call : chain.calls) {
            if (!methods.contains(call.name))
                continue;
            const QString sql = m_evaluator.textWithGaps(call.arguments.at(0, u"query"));
            const bool isSurelySQL = call.name == u"statement" || call.name == u"unprepared";
            if (isSurelySQL || !sql.startsWith(Evaluator::gap))
                applyStatement(sql, m_schema, reason("an SQL statement"));
            return true;
        }
        return false;
    }

    /// `Schema::connection('logs')->create(…)`, `$schema->create(…)`: perhaps in this database, perhaps not.
    bool runElsewhere(const CallChain &chain)
    {
        static const QStringList changes { "drop", "dropifexists", "rename" };
        const MethodCall &last = chain.calls.last();
        const bool takesClosure
            = (last.name == u"create" || last.name == u"table") && Function::read(last.arguments.at(1));
        const bool isOfSchema = changes.contains(last.name) && chain.head().name == u"connection";
        if (!takesClosure && !isOfSchema)
            return false;
        if (const auto name = m_evaluator.text(last.arguments.at(0)))
            m_schema.disown(*name, reason("its connection"));
        else
            m_schema.unknownNames.insert(sourceText(last.arguments.at(0)).toString());
        return true;
    }

    bool runSchemaCall(const MethodCall &call)
    {
        static const QStringList changes {
            "create",
            "table",
            "drop",
            "rename",
            "dropcolumns",
            "dropifexists",
            "whentablehascolumn",
            "whentabledoesnthavecolumn",
        };
        if (!changes.contains(call.name))
            return false;
        const SourceTokens first = call.arguments.at(0, call.name == u"rename" ? u"from" : u"table");
        const auto name = m_evaluator.text(first);
        if (!name)
            changeUnknownTable(call, sourceText(first).toString());
        else if (call.name == u"create")
            runBlueprint(*name, true, call.arguments.at(1, u"callback"));
        else if (call.name.startsWith(u"when"))
            runWhenColumn(*name, call);
        else if (call.name == u"table")
            runBlueprint(*name, false, call.arguments.at(1, u"callback"));
        else if (call.name == u"rename")
            rename(*name, call.arguments.at(1, u"to"));
        else if (call.name == u"dropcolumns")
            dropColumns(*name, call.arguments.at(1, u"columns"));
        else
            m_schema.dropTable(*name);
        return true;
    }

    /// Packages publish migrations whose tables are named by their configuration.
    void changeUnknownTable(const MethodCall &call, const QString &expression)
    {
        const QString cause = reason("the name " + expression);
        if (call.name == u"create") {
            m_schema.unknownNames.insert(expression);
        } else if (call.name == u"rename") {
            if (!m_schema.unknownNames.contains(expression))
                m_schema.doubtAll(cause);
            if (const auto target = m_evaluator.text(call.arguments.at(1, u"to")))
                m_schema.disown(*target, cause);
            else
                m_schema.unknownNames.insert(sourceText(call.arguments.at(1, u"to")).toString());
        } else if (!m_schema.unknownNames.contains(expression)) {
            if (call.name.startsWith(u"drop") && call.name != u"dropcolumns")
                m_schema.doubtAll(cause);
            else
                m_schema.concedeAll(cause);
        }
    }

    void rename(const QString &name, SourceTokens target)
    {
        if (const auto newName = m_evaluator.text(target)) {
            m_schema.renameTable(name, *newName);
        } else {
            m_schema.dropTable(name);
            m_schema.unknownNames.insert(sourceText(target).toString());
        }
    }

    void dropColumns(const QString &name, SourceTokens columns)
    {
        TableInfo *table = m_schema.table(name);
        if (!table)
            return;
        try {
            for (const QString &column : m_evaluator.names(columns))
                m_schema.dropColumn(*table, column);
        } catch (const Unknowable &error) {
            m_schema.concede(name, reason(errorMessage(error)));
            *table = { .name = table->name, .schema = table->schema };
        }
    }

    void runWhenColumn(const QString &name, const MethodCall &call)
    {
        const TableInfo *table = m_schema.table(name);
        const auto column = m_evaluator.text(call.arguments.at(1, u"column"));
        const bool hasColumn = table && column && table->column(*column);
        const bool isKnown = column && (hasColumn || !m_schema.partlyKnownTables.contains(name));
        if (isKnown && hasColumn != (call.name == u"whentablehascolumn"))
            return;
        const auto way = [&] {
            runBlueprint(name, false, call.arguments.at(2, u"callback"));
            return Flow::on;
        };
        runOneOf({ way }, !isKnown, "the condition " + call.text.toString());
    }

    void runBlueprint(const QString &name, bool isNew, SourceTokens callback)
    {
        m_schema.optionalTables.remove(name);
        if (isNew) {
            m_schema.partlyKnownTables.remove(name);
            m_schema.tables[name] = { .name = name, .schema = "public" };
        } else if (!m_schema.table(name)) {
            // A package has made it, or a dump of the schema.
            m_schema.tables[name] = { .name = name, .schema = "public" };
            m_schema.concede(name, {});
        }
        Blueprint blueprint(m_schema, name, isNew, m_evaluator);
        auto closure = Function::read(callback);
        if (const auto named = m_closures.constFind(sourceText(callback).toString());
            !closure && named != m_closures.cend())
            closure = *named;
        if (closure) {
            runFunction(*closure, {}, { &blueprint, closure->parameter(0) });
        } else {
            concede(blueprint, "the callback " + sourceText(callback).toString());
            if (!isNew)
                blueprint.forgetWhatMayChange(u"change");
        }
    }

    SchemaDraft &m_schema;
    Evaluator m_evaluator;
    const QString m_fileName;
    /// By the variables that hold them.
    QHash<QString, Function> m_closures;
    /// What the ways were that it went last.
    QString m_doubt;
    int m_depth = 0;
    int m_steps = 0;
};

}

void applyMigration(const SourceCode &file, SchemaDraft &schema) { Replay { file, schema }; }

}
