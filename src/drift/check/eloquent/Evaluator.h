#pragma once

#include "drift/check/eloquent/Function.h"
#include "drift/check/eloquent/SchemaDraft.h"
#include "platform/Error.h"

#include <QHash>

namespace eloquent {

/// What a migration does cannot be known without running it. The message names the thing: "the name $table".
class Unknowable final : public Error {
public:
    using Error::Error;
};

/// Laravel's name for an engine, and for the usual connection to it.
QString driverName(DatabaseType dialect);

/// Laravel's class through which a migration asks for tables and changes them.
bool isSchemaFacade(const SourceToken &token);

/// The value of an expression, as far as it is known without running the program.
struct Value {
    enum class Kind : quint8 { unknown, null, boolean, number, text, array };

    static Value ofText(const QString &text) { return { Kind::text, text, {}, {} }; }
    static Value ofBoolean(std::optional<bool> holds);
    /// Null for a key that the array lacks.
    Value at(const QString &key) const;
    /// Nothing for an unknown value.
    std::optional<bool> isTruthy() const;

    bool operator==(const Value &) const = default;

    Kind kind = Kind::unknown;
    /// Of anything but an array, as PHP makes a text of it.
    QString text;
    // Of an array.
    QStringList keys;
    std::vector<Value> values;
};

/// Evaluates the literals of a migration, and what is made of them: variables, constants, properties, own methods,
/// the project's configuration, and questions that the schema so far answers.
class Evaluator {
public:
    Evaluator(SourceTokens file, const SchemaDraft &schema);

    Value value(SourceTokens expression) const;
    std::optional<bool> holds(SourceTokens condition) const;
    std::optional<QString> text(SourceTokens expression) const;
    /// What is unknown in it is a `gap`.
    QString textWithGaps(SourceTokens expression) const;
    /// Of one name, or of each in a list. Both throw Unknowable.
    QString name(SourceTokens expression) const;
    QStringList names(SourceTokens expression) const;

    /// Whether a connection of this name, if any, is surely the default one.
    bool isThisConnection(SourceTokens name) const;
    /// Gives the parameters their values, and forgets all other variables.
    void enter(const Function &function, const QList<Value> &arguments);
    /// A constant, or a property with its "$".
    bool declares(const QString &member) const { return m_members.contains(member); }
    /// Null when the file has none of this name, which is in lower case.
    const Function *method(const QString &name) const;

    static constexpr QChar gap = QChar::ObjectReplacementCharacter;

    /// Of the function that is running, with their "$"; and the properties that were set, as "$this->name".
    QHash<QString, Value> variables;

private:
    void collect(SourceTokens tokens);
    Value arrayOf(SourceTokens items) const;
    /// Of the expression's first tokens, which it takes off the front.
    Value takeOperand(SourceTokens &tokens) const;
    Value resultOf(const QString &functionName, const QList<SourceTokens> &arguments) const;
    Value resultOf(const Function &method, const QList<SourceTokens> &arguments) const;
    Value configured(const QString &path) const;
    std::optional<bool> compare(SourceTokens comparison) const;
    std::optional<bool> answer(const QString &question, const QList<SourceTokens> &arguments) const;
    QString interpolated(const SourceToken &string) const;
    /// As `sprintf` does, with a gap for what is unknown.
    QString formatted(const QList<SourceTokens> &arguments) const;

    const SchemaDraft *m_schema;
    QHash<QString, Function> m_methods;
    /// As written, by the names of constants and "$name" of properties.
    QHash<QString, SourceTokens> m_members;
    int m_depth = 0;
};

}
