#include "drift/check/ORMSchemaParser.h"

#include "platform/Await.h"
#include "platform/SerialQueue.h"

QCoro::Task<ORMSchemaInfo> SourceSchemaParser::parse(ORMProject project, std::stop_token stop) const
{
    return asTask(runInBackground([this, project, stop] { return read(project, stop); }));
}

ORMSchemaInfo SourceSchemaParser::schemaInfo(QList<TableInfo> tables, const QString &schemaFilePath) const
{
    return { .ormName = ormName,
             .tables = std::move(tables),
             .schemaFilePath = schemaFilePath,
             .resolveCommand = resolveCommand,
             .pullCommand = pullCommand };
}
