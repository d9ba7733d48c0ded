#include "drift/check/eloquent/MigrationReplay.h"

#include "drift/check/eloquent/Blueprint.h"

namespace eloquent {

namespace {

constexpr int deepestCalls = 200;
constexpr int mostSteps = 3'000'000;

struct Function {
    /// The parameter of this place, or nothing.
    QStringView parameter(qsizetype index) const
    {
        for (const SourceToken &token : splitAt(parameters, u",").value(index)) {
            if (token.text.startsWith('$'))
                return token.text;
        }
        return {};
    }

    SourceTokens parameters;
    SourceTokens body;
};

/// A method, a closure or an arrow function, from its first word on.
std::optional<Function> readFunction(SourceTokens tokens)
{
    if (startsWith(tokens, { u"static" }))
        tokens = tokens.subspan(1);
    if (!startsWith(tokens, { u"function" }) && !startsWith(tokens, { u"fn" }))
        return std::nullopt;
    // Between the word and the body stand at most a name, two lists and a type.
    std::optional<SourceTokens> parameters;
    for (size_t index = 1; index < std::min<size_t>(tokens.size(), 12) && !tokens[index].is(u";"); ++index) {
        if (!parameters && tokens[index].isGroup('('))
            parameters = tokens[index].children;
        else if (parameters && tokens[index].isGroup('{'))
            return Function { *parameters, tokens[index].children };
        else if (parameters && tokens[index].is(u"=>"))
            return Function { *parameters, tokens.subspan(index + 1) };
    }
    return std::nullopt;
}

QString driverName(DatabaseType dialect)
{
    return dialect == DatabaseType::postgresql ? "pgsql" : dialect == DatabaseType::mysql ? "mysql" : "sqlite";
}

bool isSchemaFacade(const SourceToken &token) { return token.is(u"Schema") || token.text.endsWith(u"\\Schema"); }

/// Takes the block, or the one statement, off the front.
SourceTokens takeBody(SourceTokens &tokens)
{
    if (startsWith(tokens, { u"{" }))
        return std::exchange(tokens, tokens.subspan(1)).front().children;
    const size_t length = std::ranges::find(tokens, QStringView(u";"), &SourceToken::text) - tokens.begin();
    return std::exchange(tokens, tokens.subspan(std::min(length + 1, tokens.size()))).first(length);
}

/// Where a piece of code surely leads.
enum class Flow { on, toNextRound, outOfLoop, outOfMethod };

/// Where the replay stands.
struct Scope {
    /// Inside a table's closure, with the variable that holds it there.
    Blueprint *blueprint = nullptr;
    QStringView variable = {};
    /// A condition on the way here of which nobody knows whether it holds.
    QStringView doubt = {};
};

class Replay {
public:
    Replay(const SourceCode &file, SchemaDraft &schema)
        : m_schema(schema),
          m_constants(file.tokens(), driverName(schema.dialect)),
          m_fileName(file.path().section('/', -1))
    {
        collectMethods(file.tokens());
        const auto up = m_methods.constFind("up");
        run(up == m_methods.cend() ? file.tokens() : up->body, {});
    }

private:
    void collectMethods(SourceTokens tokens)
    {
        for (; !tokens.empty(); tokens = tokens.subspan(1)) {
            if (!startsWith(tokens, { u"function", u"", u"(" }))
                collectMethods(tokens[0].children);
            else if (const auto method = readFunction(tokens))
                m_methods.insert(tokens[1].text.toString().toLower(), *method);
        }
    }

    Flow run(SourceTokens tokens, const Scope &scope)
    {
        const auto leave = qScopeGuard([this] { --m_depth; });
        ++m_depth;
        while (!tokens.empty()) {
            if (m_depth > deepestCalls || ++m_steps > mostSteps)
                throw Unknowable("calls that go on without end");
            if (const Flow flow = jumpAt(tokens, scope); flow != Flow::on)
                return flow;
            if (startsWith(tokens, { u"if", u"(" }) || startsWith(tokens, { u"foreach", u"(" })) {
                const Flow flow = tokens[0].is(u"if") ? runBranches(tokens, scope) : runLoop(tokens, scope);
                if (flow != Flow::on)
                    return flow;
            } else if (startsWith(tokens, { u"switch", u"(", u"{" }) || startsWith(tokens, { u"match", u"(", u"{" })) {
                run(tokens[2].children, { scope.blueprint, scope.variable, sourceText(tokens.first(2)) });
                tokens = tokens.subspan(3);
            } else if (const CallChain chain(tokens.subspan(1));
                       !chain.calls.isEmpty() && runCall(tokens[0], chain, scope)) {
                tokens = tokens.subspan(1 + chain.tokenCount);
            } else {
                for (size_t index = 0; index <= chain.tokenCount; ++index)
                    runInside(tokens.subspan(index), scope);
                tokens = tokens.subspan(1 + chain.tokenCount);
            }
        }
        return Flow::on;
    }

    static Flow jumpAt(SourceTokens tokens, const Scope &scope)
    {
        for (const auto &[word, flow] : { std::pair { u"return", Flow::outOfMethod },
                                          { u"continue", Flow::toNextRound },
                                          { u"break", Flow::outOfLoop } }) {
            if (startsWith(tokens, { word, u";" }) && scope.doubt.isEmpty())
                return flow;
        }
        return Flow::on;
    }

    /// Takes a `foreach` off the front. It has one round for each text of a list that is known.
    Flow runLoop(SourceTokens &tokens, const Scope &scope)
    {
        const QList<SourceTokens> sides = splitAt(tokens[1].children, u"as");
        tokens = tokens.subspan(2);
        const SourceTokens body = takeBody(tokens);
        const auto texts = sides.size() == 2 && sides[1].size() == 1 ? m_constants.list(sides[0]) : std::nullopt;
        if (!texts) {
            run(body, scope);
            return Flow::on;
        }
        const QStringView variable = sides[1][0].text;
        const auto forget = qScopeGuard([&] { m_constants.setText(variable, std::nullopt); });
        for (const QString &text : *texts) {
            m_constants.setText(variable, text);
            const Flow flow = run(body, scope);
            if (flow == Flow::outOfMethod)
                return flow;
            if (flow == Flow::outOfLoop)
                break;
        }
        return Flow::on;
    }

    /// What the first token holds: a block, or the arguments of a call that is none of ours.
    void runInside(SourceTokens tokens, const Scope &scope)
    {
        const bool areArguments = tokens[0].isGroup('(') && !startsWith(tokens, { u"(", u"{" });
        if (scope.blueprint && areArguments && placeOf(scope.variable, splitAt(tokens[0].children, u",")) >= 0)
            throw Unknowable("code that is handed " + scope.variable.toString());
        run(tokens[0].children, scope);
    }

    static qsizetype placeOf(QStringView variable, const QList<SourceTokens> &arguments)
    {
        const auto found = std::ranges::find(arguments, variable, sourceText);
        return found == arguments.end() ? -1 : found - arguments.begin();
    }

    /// Takes an `if` with all its branches off the front.
    Flow runBranches(SourceTokens &tokens, Scope scope)
    {
        bool isSettled = false;
        Flow flow = Flow::on;
        for (size_t keywords = 1; keywords > 0;) {
            const SourceToken &condition = tokens[keywords];
            tokens = tokens.subspan(keywords + 1);
            const SourceTokens body = takeBody(tokens);
            if (const auto holds = evaluate(condition.children); !isSettled && holds != false) {
                if (!holds)
                    scope.doubt = condition.text;
                flow = run(body, scope);
                isSettled = holds.has_value();
            }
            keywords = startsWith(tokens, { u"elseif", u"(" }) ? 1
                : startsWith(tokens, { u"else", u"if", u"(" }) ? 2
                                                               : 0;
        }
        if (startsWith(tokens, { u"else" })) {
            tokens = tokens.subspan(1);
            if (const SourceTokens body = takeBody(tokens); !isSettled)
                flow = run(body, scope);
        }
        return flow;
    }

    /// Knows the questions that migrations commonly ask: for a table, for a column, for the driver.
    std::optional<bool> evaluate(SourceTokens condition) const
    {
        for (const bool decisive : { true, false }) {
            const QList<SourceTokens> parts = splitAt(condition, decisive ? u"|" : u"&");
            if (parts.size() < 2)
                continue;
            std::optional<bool> outcome = !decisive;
            for (const SourceTokens part : parts) {
                const auto holds = evaluate(part);
                if (holds == decisive)
                    return decisive;
                outcome = holds ? outcome : std::nullopt;
            }
            return outcome;
        }
        const bool isNegated = startsWith(condition, { u"!" });
        condition = condition.subspan(isNegated);
        const auto holds = condition.size() == 1 && condition[0].isGroup('(') ? evaluate(condition[0].children)
            : condition.size() == 4 && isSchemaFacade(condition[0])           ? exists(CallChain(condition.subspan(1)))
                                                                              : compare(condition);
        return holds ? std::optional(*holds != isNegated) : std::nullopt;
    }

    std::optional<bool> exists(const CallChain &question) const
    {
        if (question.calls.isEmpty())
            return std::nullopt;
        const auto &[method, arguments, text] = question.head();
        const auto tableName = m_constants.text(arguments.at(0)), column = m_constants.text(arguments.at(1));
        const TableInfo *table = m_schema.table(tableName.value_or(""));
        if (tableName && method == u"hastable")
            return table != nullptr;
        if (tableName && column && method == u"hascolumn")
            return table && table->column(*column);
        if (const auto columns = m_constants.list(arguments.at(1)); tableName && columns && method == u"hascolumns")
            return table && std::ranges::all_of(*columns, [table](const QString &each) { return table->column(each); });
        return std::nullopt;
    }

    std::optional<bool> compare(SourceTokens comparison) const
    {
        if (comparison.size() < 3)
            return std::nullopt;
        const QStringView sign = comparison[comparison.size() - 2].text;
        const auto one = m_constants.text(comparison.first(comparison.size() - 2)),
                   other = m_constants.text(comparison.last(1));
        if (!one || !other || sign.size() < 2 || !sign.endsWith('='))
            return std::nullopt;
        return (*one == *other) != sign.startsWith('!');
    }

    /// False for a call that says nothing about tables.
    bool runCall(const SourceToken &receiver, const CallChain &chain, const Scope &scope)
    {
        const MethodCall &head = chain.head();
        if (scope.blueprint && receiver.is(scope.variable)) {
            if (const auto closure = readFunction(head.arguments.at(1)); closure && head.name == u"after") {
                run(closure->body, { scope.blueprint, closure->parameter(0), scope.doubt });
            } else {
                requireCertainty(scope);
                scope.blueprint->apply(chain);
            }
            return true;
        }
        const bool isOwn = receiver.is(u"$this") || receiver.is(u"self") || receiver.is(u"static");
        if (const auto method = m_methods.constFind(head.name);
            isOwn && chain.calls.size() == 1 && method != m_methods.cend()) {
            const qsizetype place = scope.blueprint ? placeOf(scope.variable, head.arguments.positional) : -1;
            run(method->body, { place < 0 ? nullptr : scope.blueprint, method->parameter(place), scope.doubt });
            return true;
        }
        if (isSchemaFacade(receiver) && runSchemaCall(head, scope))
            return true;
        // `Schema::connection('logs')->create(…)`, `$schema->create(…)`: perhaps in this database, perhaps not.
        const MethodCall &last = chain.calls.last();
        if ((last.name != u"create" && last.name != u"table") || !readFunction(last.arguments.at(1)))
            return false;
        if (const auto name = m_constants.text(last.arguments.at(0)))
            m_schema.disown(*name);
        else
            m_schema.unknownNames.insert(sourceText(last.arguments.at(0)).toString());
        return true;
    }

    bool runSchemaCall(const MethodCall &call, const Scope &scope)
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
        if (!m_constants.text(first)) {
            // Packages publish migrations whose tables are named by their configuration.
            const QString expression = sourceText(first).toString();
            if (call.name == u"create")
                m_schema.unknownNames.insert(expression);
            if (m_schema.unknownNames.contains(expression))
                return true;
        }
        const QString name = m_constants.name(first);
        if (call.name == u"create" || call.name == u"table") {
            runBlueprint(name, call.name == u"create", call.arguments.at(1, u"callback"), scope);
            return true;
        }
        if (call.name.startsWith(u"when")) {
            const TableInfo *table = m_schema.table(name);
            const bool hasColumn = table && table->column(m_constants.name(call.arguments.at(1, u"column")));
            if (!table || hasColumn == (call.name == u"whentablehascolumn"))
                runBlueprint(name, false, call.arguments.at(2, u"callback"), scope);
            return true;
        }
        requireCertainty(scope);
        if (call.name == u"rename") {
            m_schema.renameTable(name, m_constants.name(call.arguments.at(1, u"to")));
        } else if (call.name != u"dropcolumns") {
            m_schema.dropTable(name);
        } else if (TableInfo *table = m_schema.table(name)) {
            for (const QString &column : m_constants.names(call.arguments.at(1, u"columns")))
                m_schema.dropColumn(*table, column);
        }
        return true;
    }

    void runBlueprint(const QString &name, bool isNew, SourceTokens callback, const Scope &scope)
    {
        if (isNew ? !scope.doubt.isEmpty() : !m_schema.table(name)) {
            m_schema.disown(name);
            return;
        }
        if (isNew)
            m_schema.tables[name] = { .name = name, .schema = "public" };
        try {
            const auto closure = readFunction(callback);
            if (!closure)
                throw Unknowable("the callback " + sourceText(callback).toString());
            Blueprint blueprint(m_schema, name, isNew, m_constants);
            run(closure->body, { &blueprint, closure->parameter(0), scope.doubt });
        } catch (const Unknowable &reason) {
            m_schema.disown(name, errorMessage(reason) + " in " + m_fileName);
        }
    }

    static void requireCertainty(const Scope &scope)
    {
        if (!scope.doubt.isEmpty())
            throw Unknowable("the condition " + scope.doubt.toString());
    }

    SchemaDraft &m_schema;
    Constants m_constants;
    const QString m_fileName;
    QHash<QString, Function> m_methods;
    int m_depth = 0;
    int m_steps = 0;
};

}

void applyMigration(const SourceCode &file, SchemaDraft &schema) { Replay { file, schema }; }

}
