#pragma once

#include "drift/check/source/SourceCode.h"
#include "drift/check/typeorm/DecoratedClass.h"

#include <QHash>
#include <map>
#include <stop_token>

namespace typeorm {

/// The classes of a project. Only the files with entities, and those with their base classes, are read as code.
class ProjectClasses {
public:
    ProjectClasses(const QString &root, const std::stop_token &stop);

    /// In path order.
    const QStringList &entityFiles() const { return m_entityFiles; }
    /// Those with options of TypeORM that decide on names.
    const QStringList &optionFiles() const { return m_optionFiles; }
    /// NestJS tells it of each module: `TypeOrmModule.forFeature([Log], 'logs')`.
    bool hasSeveralDatabases() const { return m_connections.size() > 1; }
    const QList<DecoratedClass> &classesIn(const QString &path);
    /// With the decorators and members of its base classes, as TypeORM merges them.
    DecoratedClass withInheritance(DecoratedClass entity, QString path);
    /// Those whose classes the entities read so far extend or refer to, or the options of TypeORM list.
    QSet<QString> packagesWithEntities(const QString &dataSource);

private:
    SourceTokens tokensOf(const QString &path);
    /// Those that may define what the importer means: mostly one.
    QStringList filesDefining(const Import &import, const QString &importer) const;
    /// Keeps the package that the class comes from, if it is not the project's own.
    void notePackageOf(QStringView className, const QString &importer);
    /// Puts the decorator of TypeORM in the place of a function of the project that only calls it.
    void followOwnDecorator(Member &member, const QString &path);
    /// Moves `path` to the file of the base class. Null where there is none.
    const DecoratedClass *baseOf(const DecoratedClass &child, QString &path);

    QStringList m_entityFiles, m_optionFiles;
    /// As their names are written; empty for the usual one.
    QSet<QString> m_connections;
    QSet<QString> m_packages;
    /// By the names of their classes, and of the functions that they export.
    QHash<QString, QStringList> m_filesByName;
    std::map<QString, SourceCode> m_sources;
    std::map<QString, QList<DecoratedClass>> m_classes;
};

}
