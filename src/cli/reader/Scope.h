#pragma once

#include "cli/reader/Reading.h"

namespace reader {

/// The names of one script, and what its expressions come to. Nothing is run: whatever is not understood is unknown.
class Scope {
public:
    /// `file` is relative to the folder.
    Scope(Reading &reading, const QString &file);

    Value evaluate(Tokens expression);
    /// To a name, or to a member like `a.b["c"]`.
    void assign(Tokens target, const Value &value);
    void assign(const QString &name, Value value);
    /// Where `owner` cannot be told, that member of every object that it may stand for becomes unknown.
    void assignMember(Tokens owner, const Value &key, const Value &value);
    /// A call that stands alone is there for its effect: what it may have changed becomes unknown.
    void forgetAfterCall(Tokens callee, const Token &arguments);
    /// Nothing when that cannot be told.
    std::optional<bool> isTrue(const Value &value) const;

    Value member(const Value &owner, const Value &key) const;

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
    void forgetMemberBelow(const Value &root, const QString &key);

    Reading &m_reading;
    const Language m_language = m_reading.language;
    Value m_names = Value::object();
    int m_depth = 0;
};

}
