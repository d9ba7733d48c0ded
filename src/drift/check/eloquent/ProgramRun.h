#pragma once

#include "drift/check/eloquent/Blueprint.h"
#include "drift/check/source/SourceCode.h"

#include <functional>

namespace eloquent {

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

/// Runs PHP as far as that goes without PHP. Where it cannot know which way the program goes, it goes every way, and what
/// is the same in the drafts at the end of all stays. What the calls do to the draft, a subclass knows.
class ProgramRun {
protected:
    ProgramRun(const SourceCode &file, SchemaDraft &schema);
    virtual ~ProgramRun() = default;

    /// False for a call that says nothing about tables.
    virtual bool runCall(const SourceToken &receiver, const CallChain &chain, const Scope &scope) = 0;

    Flow run(SourceTokens tokens, const Scope &scope);
    /// Runs each way from the same start. `orNone` when perhaps none of them is gone.
    Flow runOneOf(const QList<std::function<Flow()>> &ways, bool orNone, const QString &doubt);
    /// With the variables around it, as far as it may see them.
    Flow runFunction(const Function &closure, const QList<Value> &arguments, const Scope &scope);
    void runMethod(const Function &method, const QList<SourceTokens> &arguments, const Scope &scope);
    QString reason(const QString &cause) const;
    void concede(const Blueprint &blueprint, const QString &cause);

    SchemaDraft &m_schema;
    Evaluator m_evaluator;
    /// By the variables that hold them.
    QHash<QString, Function> m_closures;

private:
    struct State {
        SchemaDraft schema;
        QHash<QString, Value> variables;
    };

    State state() const { return { m_schema, m_evaluator.variables }; }
    void restore(const State &earlier);
    void mergeWith(const State &other);
    /// Takes what it runs off the front.
    Flow runNext(SourceTokens &tokens, const Scope &scope);
    /// Takes the left side of an assignment off the front; what the right side does comes next.
    bool assign(SourceTokens &tokens);
    /// Runs the code as often as it may surely run, which for an unknown list is perhaps not at all.
    Flow runEach(const Value &list, const std::function<Flow(const QString &key, const Value &value)> &round,
                 const QString &doubt);
    Flow runLoop(SourceTokens &tokens, const Scope &scope);
    /// `[$a, 'b' => $b]` takes an array apart.
    void set(SourceTokens target, const Value &value);
    /// `collect(…)->each(function …)`
    bool runRounds(SourceTokens &tokens, const Scope &scope);
    /// One that is handed to code of which nobody knows what it does with it.
    void runClosure(const Function &closure, const QList<Value> &arguments, const Scope &scope);
    /// What the first token holds: a block, or the arguments of a call that is none of ours.
    void runInside(SourceTokens tokens, const QString &call, const Scope &scope);
    static qsizetype placeOf(QStringView variable, const QList<SourceTokens> &arguments);
    /// Takes an `if` with all its branches off the front.
    Flow runBranches(SourceTokens &tokens, const Scope &scope);
    /// A loop of unknown length, or what is done about a failure.
    Flow runPerhaps(SourceTokens &tokens, const Scope &scope);
    /// Takes a `switch` or a `match` off the front.
    Flow runCases(SourceTokens &tokens, const Scope &scope);
    /// Several labels of one arm have commas between them too.
    static QList<SourceTokens> armsOf(SourceTokens body);

    const QString m_fileName;
    /// What the ways were that it went last.
    QString m_doubt;
    int m_depth = 0;
    int m_steps = 0;
};

}
