#pragma once

#include "drift/check/source/SourceToken.h"
#include "platform/Error.h"

#include <QHash>

namespace eloquent {

/// What a migration does cannot be known without running it. The message names the thing: "the loop …".
class Unknowable final : public Error {
public:
    using Error::Error;
};

/// The texts, and lists of texts, that a file gives to its constants, properties and variables; nothing for one that is
/// given two values.
class Constants {
public:
    /// `driver` is what Laravel calls the database.
    Constants(SourceTokens file, QString driver) : m_driver(std::move(driver)) { collect(file); }

    /// Of a literal, `self::NAME`, `$this->name`, `$name` or a call of `getDriverName()`.
    std::optional<QString> text(SourceTokens tokens) const;
    /// Of one name, or of each in a list. Both throw Unknowable.
    QString name(SourceTokens tokens) const;
    QStringList names(SourceTokens tokens) const;
    /// Nothing unless every item of the list is known.
    std::optional<QStringList> list(SourceTokens tokens) const;

    /// For the variable of a loop.
    void setText(QStringView variable, const std::optional<QString> &text)
    {
        m_texts.insert(variable.toString(), text);
    }

private:
    void collect(SourceTokens tokens);
    std::optional<QString> literalText(SourceTokens tokens) const;

    QString m_driver;
    QHash<QString, std::optional<QString>> m_texts;
    QHash<QString, SourceTokens> m_lists;
};

struct MethodCall {
    /// In lower case: PHP does not tell `dateTime` from `datetime`.
    QString name;
    SourceArguments arguments;
    QStringView text;
};

/// `->string('title')->nullable()`
struct CallChain {
    /// Reads the calls that follow one another from the first token on, which is a "->" or a "::".
    explicit CallChain(SourceTokens tokens);

    const MethodCall &head() const { return calls.first(); }
    /// The last one of this name behind the head; null when there is none.
    const MethodCall *modifier(QStringView name) const;
    /// For switches such as `nullable()`; `nullable(false)` is off.
    std::optional<bool> flag(QStringView name) const;

    QList<MethodCall> calls;
    size_t tokenCount = 0;
};

}
