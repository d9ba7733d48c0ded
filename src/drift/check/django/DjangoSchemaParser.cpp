/*
 * Works out from a Django project's source which tables its database should have, and how sure
 * each of them is. The models are read first; every one that has a table of its own goes through
 * DjangoTable, as does each many-to-many field without a "through". Only then come the doubts,
 * which rest on SQL in migrations, on the settings and on computed table names. The result also
 * carries a test that tells which tables of a database belong to the project's apps.
 */
#include "drift/check/django/DjangoSchemaParser.h"

#include "drift/check/django/DjangoTable.h"
#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"

#include <QDir>
#include <QRegularExpression>

/// The user's shell has not entered the project's environment, and Debian's own Python is no plain "python".
static QString pythonOf(const QDir &project)
{
    for (const QString python : { ".venv/bin/python", "venv/bin/python", "env/bin/python" }) {
        // The check is made inside the project, but the path returned is relative, so a command
        // that uses it must be run from the project's folder.
        if (QFileInfo(project.filePath(python)).isExecutable())
            return python;
    }
    return "python3";
}

/// A migration may add in SQL what no model tells of. Each table with the reason for its doubt.
static QMap<QString, QString> tablesChangedInSQL(const QString &root, const std::stop_token &stop)
{
    // The name lands in group 1: CREATE INDEX a ON "shop_order" (total) gives shop_order. ALTER
    // TABLE counts only if ADD follows the name, and an index's ON must come before any bracket or
    // semicolon.
    static const QRegularExpression addition(R"((?xi) \b
        (?: CREATE \s+ (?:UNLOGGED \s+)? TABLE \s+ (?:IF \s+ NOT \s+ EXISTS \s+)?
          | CREATE \s+ (?:UNIQUE \s+)? INDEX \b [^;(]* \s ON \s+
          | ALTER \s+ TABLE \s+ (?= ["`\w]+ \s+ ADD \b) )
        ["`]? (\w+))");
    const auto isMigration
        = [](const QString &path) { return path.endsWith(u".py") && path.contains(u"/migrations/"); };
    QMap<QString, QString> tables;
    for (const QString &path : findSourceFiles(root, { "node_modules", "__pycache__" }, isMigration, stop)) {
        // A file that cannot be read counts as empty. If several migrations touch a table, the
        // last one found gives the reason.
        const QString text = QString::fromUtf8(readProjectFile(path).value_or(""));
        for (const QRegularExpressionMatch &match : addition.globalMatch(text))
            tables.insert(match.captured(1), "the SQL in " + path.section('/', -1));
    }
    return tables;
}

ORMSchemaInfo DjangoSchemaParser::read(const ORMProject &project, const std::stop_token &stop) const
{
    DjangoModels models(QDir(project.root).absolutePath(), project.databaseType, stop);
    ORMSchemaInfo schema = schemaInfo({}, models.modelFiles().value(0));
    // Both halves of "makemigrations && migrate" are changed, so they run in the same environment.
    for (QString *command : { &schema.resolveCommand.text, &schema.pullCommand.text })
        command->replace("python ", pythonOf(project.root) + ' ');
    QSet<QString> foreignTables;
    QStringList labels = models.appLabels(), unnamed;

    // A copy: following a relation may come upon a further class.
    for (const DjangoModel *model : QList(models.all())) {
        // A proxy shares the table of the model it stands for.
        if (model->kind == DjangoModel::Kind::proxy)
            continue;
        if (model->tableName.isEmpty()) {
            unnamed << model->appLabel + '.' + model->name;
            labels.removeAll(model->appLabel); // any of its tables may be this one
            continue;
        }
        const auto add = [&](const DjangoTable &table) {
            // The table of an unmanaged model is not compared, nor are its joining tables. Their
            // names are kept so that owns does not claim them.
            if (model->kind == DjangoModel::Kind::unmanaged) {
                foreignTables << table.info.name;
                return;
            }
            schema.tables << table.info;
            if (model->mayBeUnloaded)
                schema.optionalTables << table.info.name;
            if (table.isPartlyKnown)
                schema.partlyKnownTables.insert(table.info.name, {});
        };
        add(DjangoTable::ofModel(models, *model, project.databaseType));
        for (const DjangoField &field : model->fields) {
            // With "through", the joining table belongs to a model of its own.
            if (field.isManyToMany() && !field.arguments.has(u"through"))
                add(DjangoTable::joining(models, *model, field, project.databaseType));
        }
    }
    const QString computed = "because their db_table is computed: " + unnamed.join(", ");
    // This must precede the next check, which would otherwise report computed names as a lack of
    // models. A project with nothing but proxy and unmanaged models does end there.
    if (schema.tables.isEmpty() && !unnamed.isEmpty())
        throw ORMSchemaParserError::parseError("not one table can be named, " + computed);
    if (schema.tables.isEmpty())
        throw ORMSchemaParserError::noModelsFound(project.root);

    schema.partlyKnownTables.insert(tablesChangedInSQL(project.root, stop));
    if (models.mayLackApps())
        schema.makeTablesOptional("The settings name none of your apps");
    else if (models.hasSeveralDatabases())
        schema.makeTablesOptional("Your models belong to several databases");
    for (const QString &name : models.doubtfulTables())
        schema.partlyKnownTables.insert(name, {});
    if (QStringList paths = models.uninstalledFiles(); !paths.isEmpty()) {
        for (QString &path : paths)
            path = QDir(project.root).relativeFilePath(path);
        schema.notes << "Not compared, because the settings do not name their app: " + paths.join(", ");
    }
    if (!unnamed.isEmpty())
        schema.notes << "Not compared, " + computed;
    // The underscore keeps label "shop" from claiming "shopping_cart".
    for (QString &label : labels)
        label += '_';
    schema.hasPackageTables = true;
    // All is captured by value, as owns outlives this method. With label "shop" and decorated
    // prefix "shop_order_", "shop_order" is owned but "shop_order_log" is not.
    schema.owns = [labels, foreignTables, foreignPrefixes = models.decoratedPrefixes()](const QString &name) {
        const auto begins = [&name](const QString &prefix) { return name.startsWith(prefix, Qt::CaseInsensitive); };
        return std::ranges::any_of(labels, begins) && !foreignTables.contains(name)
            && std::ranges::none_of(foreignPrefixes, begins);
    };
    return schema;
}
