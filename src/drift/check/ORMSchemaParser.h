#pragma once

#include "drift/check/ORMSchemaInfo.h"
#include "model/DatabaseType.h"

#include <QCoroTask>
#include <QProcessEnvironment>
#include <stop_token>

struct ORMProject {
    /// The project's folder.
    QString root;
    /// Relative to it; empty when none was given.
    QString configPath;
    /// Of the connection that the project will be compared with.
    DatabaseType databaseType = DatabaseType::postgresql;
    /// RAILS_ENV and its like, as the request that opened the project brought them.
    QProcessEnvironment variables;
};

struct ORMDescription {
    QString ormName;
    /// Brings the database in line with the code. Both commands may hold the placeholder "{runner}".
    DriftCommand resolveCommand;
    /// Brings the code in line with the database.
    DriftCommand pullCommand;
};

class ORMSchemaParser : public ORMDescription {
public:
    explicit ORMSchemaParser(ORMDescription description) : ORMDescription(std::move(description)) { }
    virtual ~ORMSchemaParser() = default;

    /// Gives at least one table, if only one that is known in part, or throws. Called on the main thread, which it does
    /// not hold up. The parser must outlive the task, as those of the registry do.
    virtual QCoro::Task<ORMSchemaInfo> parse(ORMProject project, std::stop_token stop = {}) const = 0;
};

/// A parser that reads the project's files as text, and runs no program.
class SourceSchemaParser : public ORMSchemaParser {
public:
    using ORMSchemaParser::ORMSchemaParser;

    QCoro::Task<ORMSchemaInfo> parse(ORMProject project, std::stop_token stop = {}) const final;

protected:
    /// Runs on another thread.
    virtual ORMSchemaInfo read(const ORMProject &project, const std::stop_token &stop) const = 0;

    /// With this ORM's name and commands.
    ORMSchemaInfo schemaInfo(QList<TableInfo> tables, const QString &schemaFilePath) const;
};
