#include "drift/check/ORMSchemaParser.h"

#include "drift/check/source/SourceFiles.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"

/// Half of the files would be another branch's where one is switched meanwhile.
static ORMSchemaInfo readAtRest(const std::function<ORMSchemaInfo()> &read, const QString &root,
                                const std::stop_token &stop)
{
    constexpr int mostReadings = 5; // some programs write without end
    size_t state = sourceState(root, stop);
    for (int reading = 1;; ++reading) {
        std::optional<ORMSchemaInfo> info;
        std::exception_ptr failure;
        try {
            info = read();
        } catch (const ORMSchemaParserError &) {
            failure = std::current_exception();
        }
        const size_t before = std::exchange(state, sourceState(root, stop));
        if (before != state && reading < mostReadings)
            continue;
        if (failure)
            std::rethrow_exception(failure);
        return *info;
    }
}

QCoro::Task<ORMSchemaInfo> SourceSchemaParser::parse(ORMProject project, std::stop_token stop) const
{
    return asTask(runInBackground([this, project, stop] {
        const ORMSchemaInfo info = readAtRest([&] { return read(project, stop); }, project.root, stop);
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
