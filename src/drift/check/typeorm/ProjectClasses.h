#pragma once

#include "drift/check/ORMSchemaParser.h"
#include "drift/check/source/SourceCode.h"
#include "drift/check/typeorm/DecoratedClass.h"

#include <QHash>
#include <map>
#include <stop_token>

namespace typeorm {

/// The classes of a project. Only the files with entities, and those with their base classes, are read as code.
class ProjectClasses {
public:
    ProjectClasses(const ORMProject &project, const std::stop_token &stop);

    /// In path order.
    const QStringList &entityFiles() const { return m_entityFiles; }
    /// Whether the class is of a test, or is none of those that the project's DataSource lists.
    bool isOfOtherDatabase(const QString &className, const QString &path);
    /// Those with the options of the project's DataSource: first the configured one, if it is there.
    const QStringList &optionFiles() const { return m_optionFiles; }
    bool isConfigured(const QString &path) const { return path == m_configuredFile; }
    /// An option of that DataSource. Empty where the file does not set it.
    SourceTokens option(const QString &optionFile, QStringView name);
    /// NestJS tells it of each module: `TypeOrmModule.forFeature([Log], 'logs')`.
    bool hasSeveralDatabases() const { return m_connections.size() > 1; }
    const QList<DecoratedClass> &classesIn(const QString &path);
    /// With the decorators and members of its base classes, as TypeORM merges them.
    DecoratedClass withInheritance(DecoratedClass entity, QString path);
    /// Those whose classes the entities read so far extend or refer to, or the options of TypeORM list.
    QSet<QString> packagesWithEntities();

private:
    SourceTokens tokensOf(const QString &path);
    /// Mostly it is a test's own, and sometimes a part of a program about tests.
    bool isInTestFolder(const QString &path) const;
    /// Leaves those that can belong to the project's DataSource: a further one is a test's, or another database's.
    void chooseOptionFiles();
    /// A file, and all that it imports but entities.
    QStringList withImports(const QString &path) const;
    /// Those that may define what the importer means: mostly one.
    QStringList filesDefining(const Import &import, const QString &importer) const;
    /// Keeps the package that the class comes from, if it is not the project's own.
    void notePackageOf(QStringView className, const QString &importer);
    /// Puts the decorator of TypeORM in the place of a function of the project that only calls it.
    void followOwnDecorator(Member &member, const QString &path);
    /// Moves `path` to the file of the base class. Null where there is none.
    const DecoratedClass *baseOf(const DecoratedClass &child, QString &path);

    QString m_root, m_configuredFile;
    QStringList m_files, m_entityFiles, m_optionFiles;
    /// As their names are written; empty for the usual one.
    QSet<QString> m_connections;
    QSet<QString> m_packages;
    /// By the names of their classes, and of the functions that they export.
    QHash<QString, QStringList> m_filesByName;
    std::map<QString, SourceCode> m_sources;
    std::map<QString, QList<DecoratedClass>> m_classes;
};

}
