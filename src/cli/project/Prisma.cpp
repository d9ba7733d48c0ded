/*
 * Finds a Prisma project by its configuration script or its schema and works out the address. The
 * script, if there is one, says where the schema lies and may hold the URL; the datasource block
 * of the schema gives the provider and, where the script has no URL, the URL too. Variables named
 * in the block are looked up after the script has been followed, because the script may load them.
 */
#include "cli/ProjectFolder.h"
#include "cli/project/AddressKeys.h"
#include "cli/project/ORMs.h"
#include "cli/reader/Scripts.h"

#include <QDir>
#include <QRegularExpression>

using reader::Value;

namespace {

std::optional<QString> findSchema(const ProjectFolder &folder)
{
    // A path in `package.json` wins over the usual places, and is returned without a look at
    // whether it exists.
    if (const Value named = reader::scriptValue(folder, "package.json")["prisma"]["schema"]; named.isTextOrNumber())
        return folder.relativePath(named.text);
    const auto file = folder.firstFile(
        { "prisma/schema.prisma", "schema.prisma", "prisma/schema/schema.prisma", "src/prisma/schema.prisma" });
    // The models of a schema folder lie in all of its files.
    const bool isFolder = !QDir(folder.absolutePath("prisma/schema")).entryList({ "*.prisma" }, QDir::Files).isEmpty();
    // The folder is taken if no file was found or the found one lies in it. With both
    // `prisma/schema.prisma` and files in `prisma/schema/`, the single file wins.
    return isFolder && (!file || file->startsWith("prisma/schema/")) ? "prisma/schema" : file;
}

QString folderOf(const QString &file) { return QFileInfo(file).path(); }

struct Datasource {
    // The last file that had an entry of the block, or the schema's own path if none had.
    QString file;
    Value keys = Value::object();
    QMap<QString, std::optional<QString>> variables;
};

/// `script` is the configuration that runs before; empty for none.
Datasource datasourceIn(const ProjectFolder &folder, const QString &schema, const QString &script)
{
    // The closing brace must begin a line, so a brace within a text does not end the block. Once a
    // block has opened, COMMIT stops the search for another start if its end is missing, which
    // avoids scanning the rest again and again.
    static const QRegularExpression block(R"(^\h*datasource\s+\w+\s*\{(*COMMIT)(.*?)^\h*\})",
                                          QRegularExpression::MultilineOption
                                              | QRegularExpression::DotMatchesEverythingOption);
    // `url = env("DB")` captures `url`, the opening of `env(` and `DB`; `url = "file:dev.db"`
    // leaves the second capture out. Lines that are commented out do not fit, as they begin with
    // slashes.
    static const QRegularExpression entry(R"re(^\h*(\w+)\s*=\s*(env\(\s*)?"([^"]*)")re",
                                          QRegularExpression::MultilineOption);
    // A schema that is a file has no entries to list and stands alone here.
    QStringList files { schema };
    for (const QString &name : QDir(folder.absolutePath(schema)).entryList({ "*.prisma" }, QDir::Files, QDir::Name))
        files.append(schema + '/' + name);

    Datasource datasource { schema };
    for (const QString &file : files) {
        for (const auto &match : entry.globalMatch(block.match(folder.read(file)).captured(1))) {
            const QString text = match.captured(3);
            datasource.file = file;
            datasource.keys.set(match.captured(1), Value::ofText(text));
            // The name of the variable is kept besides the text, because the loop below replaces
            // the text by the variable's value.
            datasource.variables[match.captured(1)] = match.hasCaptured(2) ? std::optional(text) : std::nullopt;
        }
    }
    // Only these keys are resolved; another key with `env()` keeps the variable's name as its
    // text.
    for (const char *key : { "provider", "url", "directUrl" }) {
        if (const auto variable = datasource.variables.value(key))
            datasource.keys.set(key, reader::variableAfterScript(folder, script, *variable));
    }
    return datasource;
}

}

std::optional<QString> findPrisma(const ProjectFolder &folder)
{
    const auto configuration = folder.firstFile({ "prisma7.config.*", "prisma.config.*", ".config/prisma.*" });
    return configuration ? configuration : findSchema(folder);
}

void readPrisma(const ProjectFolder &folder, Project &project)
{
    Value url = Value::none();
    // A schema can be a single file or a folder; whatever is neither is a script.
    const bool hasScript
        = !project.source.endsWith(".prisma") && !QFileInfo(folder.absolutePath(project.source)).isDir();
    if (hasScript) {
        const Value configuration = reader::scriptValue(folder, project.source);
        const Value schema = configuration["schema"];
        // The script's path counts from its own folder: `../prisma/schema.prisma` in
        // `.config/prisma.ts` means `prisma/schema.prisma`.
        project.configPath = schema.isTextOrNumber()
            ? folder.relativePath(QDir(folderOf(project.source)).filePath(schema.text))
            : findSchema(folder).value_or("prisma/schema.prisma");
        url = configuration["datasource"]["url"];
    }

    const Datasource datasource = datasourceIn(folder, project.configPath, hasScript ? project.source : QString());
    project.prismaVariables = datasource.variables;
    // A URL in the script wins. If it is there but could not be read, its problem is kept for the
    // message, unless the schema has a `url` to use instead.
    const bool isInSchema = url.isNone() && (url.problem.isEmpty() || datasource.variables.contains("url"));
    if (isInSchema) {
        project.source = datasource.file;
        url = datasource.keys[datasource.keys["directUrl"].isNone() ? "url" : "directUrl"];
    }
    project.address = AddressKeys(url, "url", project.source).address(datasource.keys["provider"].text);
    // A SQLite path in the schema counts from the schema's file: `dev.db` in
    // `prisma/schema.prisma` becomes `prisma/dev.db`. An absolute path stays as it is.
    if (isInSchema && project.address->type == DatabaseType::sqlite)
        project.address->database = QDir(folderOf(datasource.file)).filePath(project.address->database);
}
