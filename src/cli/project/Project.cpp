/*
 * Decides which ORM a folder or a file belongs to and has that ORM's reader fill in the project.
 * One table holds, for each ORM, how to find it, how to recognise a named file and how to read it;
 * both public functions walk the table and end in `read`. There a CannotTell becomes the project's
 * `problem`, so an ORM that is recognised but unreadable still gives a project.
 */
#include "cli/project/Project.h"

#include "cli/ProjectFolder.h"
#include "cli/project/ORMs.h"

#include <QRegularExpression>

namespace {

struct ORM {
    const char *name;
    /// The file that the folder is known by.
    std::optional<QString> (*find)(const ProjectFolder &);
    /// For a file that the user names.
    const char *namePattern;
    // Null where the name alone decides.
    const char *contentPattern;
    void (*read)(const ProjectFolder &, Project &);
};

// The order counts, since the first match wins: a folder with both a Prisma schema and a knexfile
// is a Prisma project.
const ORM orms[] = {
    { "Prisma", findPrisma, R"(\.prisma$|(^|/)prisma7?\.(config\.)?\w+$)", "prisma/config", readPrisma },
    { "Drizzle", [](auto &folder) { return folder.firstFile({ "drizzle.config.*" }); }, R"((^|/)drizzle[^/]*$)",
      "drizzle-kit|dbCredentials", readDrizzle },
    { "Eloquent", [](auto &folder) { return folder.firstFile({ "artisan" }); }, R"((^|/)artisan$|\.php$)", nullptr,
      readEloquent },
    { "Rails", [](auto &folder) { return folder.firstFile({ "config/database.yml", "db/schema.rb" }); },
      R"(\.(ya?ml|rb)$)", nullptr, readRails },
    { "Django", [](auto &folder) { return folder.firstFile({ "manage.py" }); }, R"(\.py$)", nullptr, readDjango },
    { "TypeORM", findTypeORM, "(^|/)ormconfig", R"(new DataSource\()", readTypeORM },
    { "Knex", [](auto &folder) { return folder.firstFile({ "knexfile.*" }); }, "(^|/)knexfile", R"(\bclient["']?\s*:)",
      readKnex },
    { "Sequelize", findSequelize, R"(\.sequelizerc$)", R"(\bdialect\b)", readSequelize },
};

/// PostgreSQL's drivers take from these variables what they are not told.
void completeAsPostgreSQLDrivers(Address &address, const ProjectFolder &folder)
{
    // Only empty parts are filled, so what the configuration says wins over the environment.
    for (const auto &[part, name] : { std::pair { &Address::host, "PGHOST" },
                                      { &Address::user, "PGUSER" },
                                      { &Address::password, "PGPASSWORD" },
                                      { &Address::database, "PGDATABASE" } }) {
        if ((address.*part).isEmpty())
            address.*part = folder.variable(name).value_or("");
    }
    if (!address.port)
        address.port = portNumber(folder.variable("PGPORT").value_or(""));
}

Project read(const ORM &orm, const ProjectFolder &folder, const QString &file)
{
    // Both paths start as the file that was found; the reader corrects them where the schema or
    // the address lies elsewhere.
    Project project { .orm = orm.name, .configPath = file, .source = file };
    try {
        orm.read(folder, project);
        // The address can be used unchecked because a reader sets it or throws.
        if (project.address->type == DatabaseType::postgresql && project.orm != "Prisma")
            completeAsPostgreSQLDrivers(*project.address, folder);
    } catch (const CannotTell &error) {
        // Keeps the rule that an address and a problem exclude each other. ORM, paths and section
        // stay for the report.
        project.address.reset();
        project.problem = error.message();
    }
    return project;
}

}

std::optional<Project> findProject(const ProjectFolder &folder)
{
    for (const ORM &orm : orms) {
        // The search ends here even if the reading fails; later ORMs are not tried instead.
        if (const auto file = orm.find(folder))
            return read(orm, folder, *file);
    }
    return std::nullopt;
}

std::optional<Project> projectOfFile(const ProjectFolder &folder, const QString &file)
{
    // All names are tried before any content, so a `knexfile.js` that mentions `dbCredentials` is
    // Knex and not Drizzle.
    for (const auto &[pattern, text] :
         { std::pair { &ORM::namePattern, file }, { &ORM::contentPattern, folder.read(file) } }) {
        for (const ORM &orm : orms) {
            // The check for null is needed: an empty expression would match every text.
            if (orm.*pattern && text.contains(QRegularExpression(orm.*pattern)))
                return read(orm, folder, file);
        }
    }
    return std::nullopt;
}
