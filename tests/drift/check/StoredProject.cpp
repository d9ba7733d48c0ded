#include "StoredProject.h"

#include "drift/check/ORMSchemaParserRegistry.h"
#include "drift/check/compare/DriftComparator.h"
#include "platform/files/Files.h"

namespace {

QString storedFolder(const QString &name) { return TestRun::sourceFolder() + "/tests/drift/check/projects/" + name; }

QString driftLine(const DriftItem &item)
{
    constexpr std::array objects { "table", "column", "index", "foreignKey" };
    const std::array<QString, 3> statuses { "missingInDB", "missingInCode", item.detail.value_or("") };
    return QStringList { item.tableName, objects.at(size_t(item.objectType)), item.objectName,
                         statuses.at(size_t(item.status)) }
        .join(' ');
}

std::string withValues(const DriftResult &result)
{
    QString text;
    for (const DriftItem &item : result.items)
        text += driftLine(item) + ": " + item.ormValue.value_or("-") + " | " + item.dbValue.value_or("-") + '\n';
    return text.toStdString();
}

}

QStringList driftLines(const DriftResult &result)
{
    QStringList lines;
    for (const DriftItem &item : result.items)
        lines << driftLine(item);
    return lines;
}

StoredProject::StoredProject(const QString &ormName, const QString &folderName, DatabaseType type,
                             const QString &configPath)
    : StoredProject(ormName, { storedFolder(folderName), configPath, type },
                    readFile(storedFolder(folderName) + '/' + rawValue(type) + ".sql").value())
{
}

StoredProject::StoredProject(const QString &ormName, const ORMProject &project, const QString &sql)
    : root(project.root),
      database(project.databaseType, sql),
      declared(wait(ORMSchemaParserRegistry::parser(ormName)->parse(project)))
{
}

DriftResult StoredProject::compare() const
{
    return DriftComparator::compare(declared, wait(database.engine->fetchSchema()), database.connection.type);
}

void StoredProject::expectNoDrift() const
{
    const DriftResult result = compare();
    EXPECT_TRUE(result.items.isEmpty()) << withValues(result);
}

void StoredProject::expectEach(const QList<Change> &changes) const
{
    QStringList before = driftLines(compare());
    for (const auto &[sql, items, engines] : changes) {
        if (!engines.isEmpty() && !engines.contains(database.connection.type))
            continue;
        database.query(sql);
        const QStringList after = driftLines(compare());
        QStringList added = after;
        for (const QString &line : std::as_const(before))
            EXPECT_TRUE(added.removeOne(line)) << sql << " took away " << line;
        EXPECT_THAT(added, testing::UnorderedElementsAreArray(items)) << sql;
        before = after;
    }
}
