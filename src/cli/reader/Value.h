#pragma once

#include <QString>
#include <map>
#include <memory>

namespace reader {

/// What an expression of a configuration script comes to, as far as that can be told without running it.
struct Value {
    enum class Kind { unknown, none, boolean, number, text, object, list };
    struct Members;

    Kind kind = Kind::unknown;
    /// Of an unknown value the name that it is known by, if any: "os.environ". "1" or "" of a boolean.
    QString text;
    /// Why there is no value, where a user can do something about it: "DATABASE_URL is not set".
    QString problem;
    /// Of an object or a list. Copies share them, as they do in the scripts' languages.
    std::shared_ptr<Members> members;

    static Value none(const QString &problem = {}) { return { Kind::none, {}, problem }; }
    static Value ofText(const QString &text) { return { Kind::text, text }; }
    static Value ofBoolean(bool isTrue) { return { Kind::boolean, isTrue ? "1" : "" }; }
    static Value object();

    bool isUnknown() const { return kind == Kind::unknown; }
    bool isNone() const { return kind == Kind::none; }
    bool isTextOrNumber() const { return kind == Kind::text || kind == Kind::number; }

    /// None for a key that an object lacks; unknown where that cannot be told.
    Value operator[](const QString &key) const;
    /// Does nothing but to objects and lists.
    void set(const QString &key, Value value) const;
    /// Takes over all members of `other`. If that is unknown, every member may have been replaced.
    void merge(const Value &other) const;
};

struct Value::Members {
    std::map<QString, Value> byKey;
    /// There may be more.
    bool isOpen = false;
};

}
