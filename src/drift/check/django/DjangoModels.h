#pragma once

#include "drift/check/django/DjangoModel.h"
#include "drift/check/django/PythonProject.h"
#include "model/DatabaseType.h"

/// Where a relation points to.
struct DjangoTarget {
    /// In lower case.
    QString modelName;
    /// Empty where nobody can tell.
    QString tableName;
    /// Null outside the project.
    const DjangoModel *model = nullptr;
};

/// The models of a project's apps.
class DjangoModels {
public:
    /// Throws ORMSchemaParserError.
    DjangoModels(const QString &root, DatabaseType dialect, std::stop_token stop);

    const QStringList &modelFiles() const { return m_modelFiles; }
    /// The model files of apps that the settings do not name, which are left out.
    const QStringList &uninstalledFiles() const { return m_uninstalledFiles; }
    /// The settings name apps, but none of the project's: nobody can tell which of them are installed.
    bool mayLackApps() const { return m_mayLackApps; }
    /// A router of the project decides in which one a model has its table.
    bool hasSeveralDatabases() const { return m_hasSeveralDatabases; }
    QStringList appLabels() const { return m_appLabels.values(); }
    /// Without the abstract ones.
    const QList<const DjangoModel *> &all() const { return m_all; }
    /// The tables of classes that may be models or not: all their bases come from installed packages.
    const QSet<QString> &doubtfulTables() const { return m_doubtfulTables; }
    /// How the tables are named that a decorator may keep beside those of its class: "shop_order_".
    const QStringList &decoratedPrefixes() const { return m_decoratedPrefixes; }

    DjangoTarget target(const DjangoModel &owner, const DjangoField &field);
    /// A name that Django makes up, cut to what the server takes.
    QString shortened(const QString &name) const;

private:
    QList<const PythonModule *> settingsModules();
    void findApps();
    /// A package that is handed a model adds columns to its table, or keeps another one beside it.
    void findRegistrations(const PythonModule &module);
    /// The folder of the app that a file belongs to.
    QString appOf(QString path) const;
    /// Django itself loads an app's "models" only; what else lies in its folder must be imported.
    bool mayBeUnloaded(const QString &path);

    /// Null for a class that is no model.
    const DjangoModel *model(const PythonClass *source);
    std::optional<DjangoModel> readModel(const PythonClass &source);
    /// Tells whether the base makes a class a model. Fields with a `hidden` name do not come along.
    bool inherit(DjangoModel &child, const PythonClass &source, SourceTokens baseName, const QSet<QString> &hidden);
    /// The base, and all that it lies below.
    QList<const PythonClass *> ancestry(const PythonClass &source, SourceTokens baseName);
    /// What Python finds with or behind a base, before it comes to the next ones. Of a model its own fields, which are
    /// inherited, do not count.
    QSet<QString> attributesAround(const PythonClass &source, qsizetype index);
    /// The classes from outside the project that it is, or lies below.
    QList<PythonMeaning> rootsOf(const PythonMeaning &meaning);
    /// Empty for what is no column, and "Field" where that cannot be known.
    QString fieldClassName(const PythonMeaning &meaning);
    /// A field class of the project may set options by itself.
    void addOwnArguments(DjangoField &field, const PythonClass *fieldClass);
    std::optional<DjangoField> readField(DjangoModel &model, const PythonModule &module, const QString &name,
                                         SourceTokens value);
    QHash<QString, SourceTokens> readOptions(const PythonClass &meta, int depth = 0);

    QString historyTable(const DjangoModel &model) const;
    DjangoTarget targetNamed(const QString &label, const QString &name) const;
    DjangoTarget userTarget();

    PythonProject m_python;
    DatabaseType m_dialect;
    PythonModule m_builtInBases;
    QStringList m_modelFiles;
    QStringList m_uninstalledFiles;
    bool m_mayLackApps = false;
    bool m_hasSeveralDatabases = false;
    /// By the app's folder.
    QHash<QString, QString> m_appLabels;
    std::map<const PythonClass *, std::optional<DjangoModel>> m_models;
    QList<const DjangoModel *> m_all;
    QMultiHash<QString, const DjangoModel *> m_byName;
    QSet<QString> m_doubtfulTables;
    QStringList m_decoratedPrefixes;
    std::optional<DjangoTarget> m_user;
    int m_openClasses = 0;
};
