/*
 * Locates and reads the settings of the ORMs other than Prisma and turns them into a database
 * address. A reader first corrects `source` and `configPath`, then parses the file, narrows the
 * result to the object that holds the connection, and wraps that in AddressKeys, whose `address()`
 * also gets the engine's word. The order matters because AddressKeys takes the file name for its
 * messages when it is made. What cannot be read leaves as CannotTell.
 */
#include "cli/project/ORMs.h"

#include "cli/ProjectFolder.h"
#include "cli/project/AddressKeys.h"
#include "cli/reader/Scripts.h"

#include <QDir>
#include <QRegularExpression>

using reader::Value;

namespace {

AddressKeys keysOf(const Value &configuration, const Project &project)
{
    return { configuration, "configuration", project.source };
}

/// The member that NODE_ENV names, else "development", else the whole.
AddressKeys nodeEnvironmentIn(const ProjectFolder &folder, Project &project)
{
    // A value without members, such as a plain text, has no environments and is passed on whole.
    const Value whole = reader::scriptValue(folder, project.source);
    // With NODE_ENV=test and the members `development` and `production`, `test` is not found and
    // `development` is taken. Without either name `section` stays empty.
    for (const QString &name : { folder.variable("NODE_ENV").value_or(""), QString("development") }) {
        if (whole.members && whole.members->byKey.contains(name)) {
            project.section = name;
            return { whole[name], name, project.source };
        }
    }
    return keysOf(whole, project);
}

QString settingsModuleIn(QString script)
{
    static const QRegularExpression comment("#.*");
    // Fits both `setdefault("DJANGO_SETTINGS_MODULE", "site.settings")` and
    // `environ["DJANGO_SETTINGS_MODULE"] = "site.settings"`, and captures `site.settings`.
    static const QRegularExpression named(R"(DJANGO_SETTINGS_MODULE["'\]\s]*[,=]\s*["']([\w.]+)["'])");
    QSet<QString> modules;
    // Comments go first, so a module that is commented out does not count. The set lets the same
    // module be named twice without becoming ambiguous.
    for (const auto &match : named.globalMatch(script.remove(comment)))
        modules.insert(match.captured(1));
    if (modules.size() != 1)
        throw CannotTell(modules.isEmpty() ? "manage.py names no settings" : "manage.py names several settings");
    return *modules.begin();
}

// `below` is empty or ends in a slash, since names are appended to it directly. Files of a folder
// come before its subfolders, both by name, so the result does not depend on the order of the file
// system.
std::optional<QString> findDataSource(const ProjectFolder &folder, const QString &below, int levelsLeft)
{
    // Spares reading unlikely files. `form.ts` passes too, because it contains `orm`, so the
    // content has to decide.
    static const QRegularExpression likelyName(R"((source|orm).*\.[mc]?[tj]s$)",
                                               QRegularExpression::CaseInsensitiveOption);
    const QDir directory(folder.absolutePath(below));
    for (const QString &name : directory.entryList(QDir::Files, QDir::Name)) {
        if (name.contains(likelyName) && folder.read(below + name).contains("new DataSource("))
            return below + name;
    }
    if (levelsLeft == 0)
        return std::nullopt;
    // Links are left out, so one that points to a folder above cannot make the search walk the
    // same files again.
    for (const QString &name : directory.entryList(QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks, QDir::Name)) {
        if (name == "node_modules" || name == "dist" || name == "build")
            continue;
        if (const auto file = findDataSource(folder, below + name + '/', levelsLeft - 1))
            return file;
    }
    return std::nullopt;
}

}

std::optional<QString> findTypeORM(const ProjectFolder &folder)
{
    // The quotes are part of the search: a dependency like `"typeorm-extension"` alone does not
    // make this a TypeORM project.
    if (!folder.read("package.json").contains("\"typeorm\""))
        return std::nullopt;
    // Four levels below the folder are searched, besides the folder itself.
    const auto file = findDataSource(folder, "", 4);
    // The last name is returned even if no such file exists. The folder then still counts as
    // TypeORM, and `readTypeORM` reports that no file makes a DataSource.
    return file ? file : folder.firstFile({ "ormconfig.*" }).value_or("data-source.ts");
}

std::optional<QString> findSequelize(const ProjectFolder &folder)
{
    const auto file = folder.firstFile({ ".sequelizerc", "config/config.*" });
    // `.sequelizerc` is enough by its name, but `config/config.*` is a common name and needs the
    // word `dialect` inside.
    return file == ".sequelizerc" || (file && folder.read(*file).contains("dialect")) ? file : std::nullopt;
}

void readDrizzle(const ProjectFolder &folder, Project &project)
{
    // The variables of dotenv are loaded before the script is followed, so `process.env` is filled
    // even where the script loads nothing itself.
    const AddressKeys configuration
        = keysOf(reader::scriptValue(folder, project.source, reader::Preloaded::dotEnv), project);
    project.address = configuration.object("dbCredentials").address(configuration.text({ "dialect", "driver" }));
}

void readEloquent(const ProjectFolder &generalFolder, Project &project)
{
    // The choice of variables changes the folder object, and the caller's is const.
    ProjectFolder folder = generalFolder;
    folder.chooseVariablesAsLaravel();
    project.configPath = "database/migrations";
    project.source = ".env";
    const auto setting = [&folder](const QString &name, const QString &fallback = {}) {
        // An empty text and the word `null` count as unset, so `DB_PASSWORD=null` gives no
        // password.
        const QString text = folder.variable(name).value_or("");
        return text.isEmpty() || text == "null" ? fallback : text;
    };
    // With only DB_HOST=db set, the engine is `mysql`, the user `root` and the database `laravel`.
    // With nothing set it is `sqlite` with `database/database.sqlite`.
    const QString engine = setting("DB_CONNECTION", setting("DB_HOST").isEmpty() ? "sqlite" : "mysql");
    const Value keys = Value::object();
    for (const auto &[key, text] : {
             std::pair { "url", setting("DB_URL", setting("DATABASE_URL")) },
             { "host", setting("DB_HOST", "127.0.0.1") },
             { "port", setting("DB_PORT") },
             { "socketPath", setting("DB_SOCKET") },
             { "user", setting("DB_USERNAME", "root") },
             { "password", setting("DB_PASSWORD") },
             { "database", setting("DB_DATABASE", engine == "sqlite" ? "database/database.sqlite" : "laravel") },
         })
        keys.set(key, Value::ofText(text));
    project.address = keysOf(keys, project).address(engine);
}

void readRails(const ProjectFolder &generalFolder, Project &project)
{
    ProjectFolder folder = generalFolder;
    folder.orderVariablesAsRails();
    // Must come before `source` is overwritten: a Ruby file is the schema itself, while the
    // address stands in `config/database.yml`.
    project.configPath = project.source.endsWith(".rb") ? project.source : "db/schema.rb";
    if (project.source.endsWith(".rb"))
        project.source = "config/database.yml";
    // The first variable that is not empty wins: an empty RAILS_ENV with RACK_ENV=staging gives
    // `staging`.
    for (const char *name : { "RAILS_ENV", "RACK_ENV" })
        project.section = project.section.isEmpty() ? folder.variable(name).value_or("") : project.section;
    if (project.section.isEmpty())
        project.section = "development";

    Value database = reader::templatedYAML(folder, project.source)[project.section];
    // A section with several databases has maps such as `primary` and `cache` where a single one
    // has `adapter` or `url`. `primary` is preferred, else the first map.
    const bool hasSeveral
        = database["adapter"].isNone() && database["url"].isNone() && database[reader::firstMapKey].members;
    if (hasSeveral)
        database = database[database["primary"].members ? "primary" : reader::firstMapKey];
    // A value without a dot, such as `false`, is no file name and changes nothing. A Ruby file
    // other than `db/schema.rb` that the project came with is kept.
    if (const Value dump = database["schema_dump"]; dump.text.contains('.') && project.configPath == "db/schema.rb")
        project.configPath = "db/" + dump.text;
    // Comes after the choice of the database, so the URL joins the other keys of the chosen one. A
    // `url` in the section wins over the variable, and a missing section becomes an object that
    // holds only the URL.
    if (const auto url = folder.variable("DATABASE_URL"); url && database["url"].isNone()) {
        database = database.isNone() ? Value::object() : database;
        database.set("url", Value::ofText(*url));
        project.source = "DATABASE_URL";
    }
    const AddressKeys keys(database, project.section + " section that can be read", project.source);
    project.address = keys.address(keys.text({ "adapter" }));
}

void readDjango(const ProjectFolder &folder, Project &project)
{
    if (QFileInfo(project.source).fileName() == "manage.py") {
        const auto named = folder.variable("DJANGO_SETTINGS_MODULE");
        // The environment wins over `manage.py`, whose call is usually `setdefault`.
        const QString module = named ? *named : settingsModuleIn(folder.read(project.source));
        const auto file = reader::pythonModuleFile(folder, module);
        if (!file)
            throw CannotTell("there is no module " + module);
        project.configPath = project.source = *file;
    }
    const AddressKeys databases(reader::pythonNames(folder, project.source)["DATABASES"], "DATABASES", project.source);
    project.address = databases.object("default").djangoAddress();
}

void readTypeORM(const ProjectFolder &folder, Project &project)
{
    // `findTypeORM` may have handed over a name without a file.
    if (!folder.firstFile({ project.source }))
        throw CannotTell("no file makes a DataSource");
    // Nothing comes back only if there is no construction. An ambiguous one gives an empty value,
    // and then the exports are not tried.
    auto options = reader::constructorArgument(folder, project.source, "DataSource");
    if (!options)
        options = reader::scriptValue(folder, project.source);
    // A list of connections has its indexes as keys, so "0" is the first.
    const AddressKeys keys = keysOf(options->kind == Value::Kind::list ? (*options)["0"] : *options, project);
    project.address = keys.address(keys.text({ "type" }));
}

void readKnex(const ProjectFolder &folder, Project &project)
{
    const AddressKeys configuration = nodeEnvironmentIn(folder, project);
    // The engine stands beside `connection`, not in it, so it is read from the outer object.
    project.address = configuration.object("connection").address(configuration.text({ "client" }));
}

void readSequelize(const ProjectFolder &folder, Project &project)
{
    // This file only points to the configuration, so both paths move on to the file it names, or
    // to the usual place if it names none.
    if (project.source.endsWith(".sequelizerc")) {
        const QString named = keysOf(reader::scriptValue(folder, project.source), project).text({ "config" });
        project.configPath = project.source = named.isEmpty()
            ? folder.firstFile({ "config/config.*" }).value_or("config/config.json")
            : folder.relativePath(named);
    }
    const AddressKeys keys = nodeEnvironmentIn(folder, project);
    const QString variable = keys.text({ "use_env_variable" });
    // The variable is read after the script has been followed, so one that the script loads from a
    // file counts. The dialect still comes from the configuration.
    const AddressKeys holder
        = variable.isEmpty() ? keys : keysOf(reader::variableAfterScript(folder, project.source, variable), project);
    project.address = holder.address(keys.text({ "dialect" }));
}
