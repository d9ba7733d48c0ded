#include "drift/check/eloquent/MigrationReplay.h"

#include "drift/check/eloquent/ProgramRun.h"
#include "drift/check/eloquent/RawStatement.h"

namespace eloquent {

namespace {

void addStrings(SourceTokens tokens, QStringList &strings)
{
    for (const SourceToken &token : tokens) {
        if (token.kind == SourceToken::Kind::string)
            strings << token.value;
        addStrings(token.children, strings);
    }
}

class Replay final : ProgramRun {
public:
    Replay(const SourceCode &file, SchemaDraft &schema) : ProgramRun(file, schema)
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
    bool runCall(const SourceToken &receiver, const CallChain &chain, const Scope &scope) override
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
            m_schema.createUnnamed(sourceText(last.arguments.at(0)).toString());
        return true;
    }

    bool runSchemaCall(const MethodCall &call)
    {
        static const QStringList changes { "create", "table", "drop", "rename", "dropcolumns", "dropifexists" };
        if (!changes.contains(call.name) && !call.name.startsWith(u"whentable"))
            return false;
        const SourceTokens first = call.arguments.at(0, call.name == u"rename" ? u"from" : u"table");
        const auto name = m_evaluator.text(first);
        if (!name)
            changeUnknownTable(call, sourceText(first).toString());
        else if (call.name == u"create")
            runBlueprint(*name, true, call.arguments.at(1, u"callback"));
        else if (call.name.startsWith(u"when"))
            runWhenTable(*name, call);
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
            m_schema.createUnnamed(expression);
        } else if (call.name == u"rename") {
            if (!m_schema.unknownNames.contains(expression))
                m_schema.doubtAll(cause);
            if (const auto target = m_evaluator.text(call.arguments.at(1, u"to")))
                m_schema.disown(*target, cause);
            else
                m_schema.createUnnamed(sourceText(call.arguments.at(1, u"to")).toString());
        } else if (!m_schema.unknownNames.contains(expression)) {
            const auto closure = Function::read(call.arguments.at(1));
            const auto isRename
                = [](SourceTokens statement) { return startsWith(statement, { u"", u"->", u"renameColumn", u"(" }); };
            if (call.name.startsWith(u"drop") && call.name != u"dropcolumns")
                m_schema.doubtAll(cause);
            else if (closure && std::ranges::all_of(splitAt(closure->body, u";"), isRename))
                m_schema.unknownRename = cause;
            else
                changeAnyTable(cause, closure ? closure->body : call.arguments.at(1, u"columns"));
        }
    }

    /// Whichever it is may have more now, and lack what the code drops or alters.
    void changeAnyTable(const QString &cause, SourceTokens code)
    {
        m_schema.concedeAll(cause);
        QStringList names;
        for (const SourceTokens statement : splitAt(code, u";")) {
            if (statement.size() == 1 || Blueprint::mayChange(sourceText(statement)))
                addStrings(statement, names);
        }
        for (auto &[name, table] : m_schema.tables)
            m_schema.forget(table, names);
    }

    void rename(const QString &name, SourceTokens target)
    {
        if (const auto newName = m_evaluator.text(target)) {
            m_schema.renameTable(name, *newName);
        } else {
            m_schema.createUnnamed(sourceText(target).toString());
            m_schema.dropTable(name);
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

    void runWhenTable(const QString &name, const MethodCall &call)
    {
        const TableInfo *table = m_schema.table(name);
        // Others ask for an index.
        const auto column
            = call.name.endsWith(u"column") ? m_evaluator.text(call.arguments.at(1, u"column")) : std::nullopt;
        const bool hasColumn = table && column && table->column(*column);
        const bool isKnown = column && (hasColumn || !m_schema.partlyKnownTables.contains(name));
        if (isKnown && hasColumn != (call.name == u"whentablehascolumn"))
            return;
        const auto way = [&] {
            runBlueprint(name, false, call.arguments.at(2, u"callback"));
            return Flow::on;
        };
        runOneOf({ way }, !isKnown, "the condition " + call.text.first(call.name.size()).toString());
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
};

}

void applyMigration(const SourceCode &file, SchemaDraft &schema) { Replay { file, schema }; }

}
