#pragma once

#include "cli/Address.h"

#include <QMap>

class ProjectFolder;

/// What a folder says about its ORM and its database.
struct Project {
    QString orm;
    /// Where the drift check finds the schema, relative to the folder.
    QString configPath;
    /// The file that names the database.
    QString source;
    /// Of a configuration with several environments, the chosen one.
    QString section;

    /// Absent exactly when there is a `problem`.
    std::optional<Address> address;
    QString problem;

    /// The datasource block of a Prisma schema: for each of its keys the variable that it names, or nothing for a text.
    QMap<QString, std::optional<QString>> prismaVariables;
};

/// The first ORM that the folder fits. Folders above are not searched, and none of the project's code runs.
std::optional<Project> findProject(const ProjectFolder &folder);
/// The ORM that this file belongs to, by its name or its content.
std::optional<Project> projectOfFile(const ProjectFolder &folder, const QString &file);
