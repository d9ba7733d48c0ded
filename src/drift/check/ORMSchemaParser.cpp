#include "drift/check/ORMSchemaParser.h"

#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"

QCoro::Task<ORMSchemaInfo> SourceSchemaParser::parse(ORMProject project, std::stop_token stop) const
{
    return asTask(runInBackground([this, project, stop] {
        const ORMSchemaInfo info = read(project, stop);
        if (!info.tables.isEmpty())
            return info;
        const QString reason = info.partlyKnownTables.isEmpty() ? QString() : info.partlyKnownTables.first();
        throw ORMSchemaParserError::parseError("None of your tables can be compared"
                                               + (reason.isEmpty() ? "" : ", because of " + reason));
    }));
}

ORMSchemaInfo SourceSchemaParser::schemaInfo(QList<TableInfo> tables, const QString &schemaFilePath) const
{
    return { .ormName = ormName,
             .tables = std::move(tables),
             .schemaFilePath = schemaFilePath,
             .resolveCommand = resolveCommand,
             .pullCommand = pullCommand };
}
