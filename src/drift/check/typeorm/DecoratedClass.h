#pragma once

#include "drift/check/source/SourceToken.h"

namespace typeorm {

/// `@Column('text', { nullable: true })`
struct Decorator {
    QStringView name;
    /// Those before the options.
    QList<SourceTokens> arguments;
    SourceArguments options;

    std::optional<QString> leadingString() const { return stringValue(arguments.value(0)); }
};

struct Decorated {
    /// Null when it has none of this name.
    const Decorator *decorator(QStringView decoratorName) const;

    QString name;
    QList<Decorator> decorators;
    /// Without its folder, for messages.
    QString fileName;
};

struct Member : Decorated {
    /// Without `| null` and `| undefined`; empty unless that leaves one word.
    QStringView declaredType;
    /// A decorator of the project's own, through which it may have a column. Mostly empty.
    QString ownDecorator = {};
};

/// It points into its file's SourceCode.
struct DecoratedClass : Decorated {
    /// `@Entity`, else one of the project's own that sounds as if it called it, `@ShopEntity`. Null for no table.
    const Decorator *entity() const;

    /// Of a `@ChildEntity`, whose columns are in the table of another class: that one. Else nothing.
    QString tableClass = {};
    /// What of its base classes is not understood; mostly nothing.
    QString unclearBase = {};
    /// What follows `extends`, up to the body.
    SourceTokens base;
    /// Only those with decorators.
    QList<Member> members;
};

/// The classes at the top of a file.
QList<DecoratedClass> readClasses(SourceTokens file, const QString &fileName);

/// What a function of the file gives that does nothing but call a decorator of TypeORM: `() => Column('text')`.
std::optional<Decorator> madeDecorator(SourceTokens file, QStringView name);

struct Import {
    QString name;
    /// Empty for a name that the file does not import.
    QString module;
};

/// What a name of the file is called where it comes from.
Import resolveImport(SourceTokens file, QStringView localName);

}
