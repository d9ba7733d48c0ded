#pragma once

#include "cli/reader/Tokens.h"
#include "cli/reader/Value.h"

class ProjectFolder;

namespace reader {

/// The names of one script, and what its expressions come to. Nothing is run: whatever is not understood is unknown.
class Scope {
public:
    /// `file` is relative to the folder.
    Scope(const ProjectFolder &folder, const QString &file, Language language);

    Value evaluate(Tokens expression);
    /// To a name, or to a member like `a.b["c"]`.
    void assign(Tokens target, const Value &value);
    void assign(const QString &name, Value value);
    /// Nothing when that cannot be told.
    std::optional<bool> isTrue(const Value &value) const;

    const Value &names() const { return m_names; }
    /// The members of `{ a: 1, ...b }`, or the arguments of a call: those without a name are "0", "1", ….
    Value evaluateMembers(const Token &group);

private:
    std::optional<Value> evaluateConditional(Tokens tokens);
    std::optional<Value> evaluateLogic(Tokens tokens);
    std::optional<Value> evaluateComparison(Tokens tokens);
    std::optional<Value> evaluateArithmetic(Tokens tokens);
    Value evaluateOperand(Tokens tokens);
    Value evaluateAtom(const Token &token);
    Value negated(const Value &value) const;
    Value joined(const Value &left, const Value &right) const;
    Value member(const Value &owner, const Value &key) const;

    const ProjectFolder &m_folder;
    Language m_language;
    Value m_names = Value::object();
    int m_depth = 0;
};

}
