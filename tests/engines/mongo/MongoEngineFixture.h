#pragma once

#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "support/MongoServer.h"
#include "support/Testing.h"

/// An engine that is connected to a server of its own.
class MongoEngineFixture : public testing::Test {
protected:
    explicit MongoEngineFixture(MongoServer::Options options = {}) : server(std::move(options))
    {
        wait(engine->connect());
    }

    QFuture<QueryResult> start(const QString &statement, std::stop_token stop = {})
    {
        return engine->execute(MongoShellParser::parse(statement), MongoServer::databaseName, std::move(stop));
    }

    QueryResult run(const QString &statement) { return wait(start(statement)); }

    /// "a:int32 b:string | 1, x | 2, NULL"
    QString table(const QString &statement)
    {
        const QueryResult result = run(statement);
        QStringList header;
        for (const ColumnInfo &column : result.columns)
            header.append(column.name + ':' + column.dataType);
        QStringList lines { header.join(' ') };
        for (qsizetype row = 0; row < result.rowCount; ++row) {
            QStringList cells;
            for (const DatabaseValue &cell : result.rows->values(row))
                cells.append(cell.description());
            lines.append(cells.join(", "));
        }
        return lines.join(" | ");
    }

    MongoServer server;
    std::shared_ptr<MongoEngine> engine
        = std::make_shared<MongoEngine>(server.database().connection, server.database().password);
};
