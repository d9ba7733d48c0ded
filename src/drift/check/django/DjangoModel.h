#pragma once

#include "drift/check/django/PythonModule.h"

struct DjangoModel;

struct DjangoField {
    bool isRelation() const { return className.endsWith(u"ForeignKey") || className == u"ParentalKey" || isOneToOne(); }
    bool isOneToOne() const { return className.endsWith(u"OneToOneField"); }
    bool isManyToMany() const { return className.endsWith(u"ManyToManyField"); }
    bool isPrimaryKey() const { return isImplicitKey || arguments.is(u"primary_key", u"True"); }
    QString columnName() const
    {
        return stringValue(arguments[u"db_column"]).value_or(isRelation() ? name + "_id" : name);
    }

    QString name;
    /// Django's, or that of a package for relations.
    QString className;
    SourceArguments arguments;
    /// Where it is written, and so where the names in its arguments count.
    const PythonModule *module = nullptr;
    /// Of the link that Django adds to the child of a real table.
    const DjangoModel *parent = nullptr;
    bool isImplicitKey = false;
    /// Its class is one of the project, below Django's, and may have a column type of its own.
    bool hasOwnClass = false;
};

/// A model with all that it inherits.
struct DjangoModel {
    enum class Kind { table, unmanaged, proxy, abstract };

    const DjangoField *field(const QString &fieldName) const
    {
        const auto found = std::ranges::find_if(fields, [&](const DjangoField &each) {
            return each.name == fieldName || (each.isRelation() && each.name + "_id" == fieldName);
        });
        return found == fields.end() ? nullptr : &*found;
    }
    /// The model whose table it uses.
    const DjangoModel &concrete() const { return kind == Kind::proxy && parent ? parent->concrete() : *this; }

    QString appLabel;
    /// In lower case, as it goes into the names of tables and columns.
    QString name;
    /// Empty when it is computed.
    QString tableName;
    Kind kind = Kind::table;
    /// Those of its own table.
    QList<DjangoField> fields;
    /// The assignments of its class Meta.
    QHash<QString, SourceTokens> options;
    /// Its nearest base that is not abstract.
    const DjangoModel *parent = nullptr;
    /// A base from an installed package may add anything to its table.
    bool hasUnknownBase = false;
    /// Only a run would tell all that it assigns.
    bool hasUnknownPart = false;
    /// Its table may not be made: nothing imports its file, or it depends on the settings.
    bool mayBeUnloaded = false;
    bool isUser = false;
    // Packages keep these in a table beside its own.
    bool hasHistory = false;
    bool hasTranslations = false;
    int inheritanceDepth = 0;
};
