#pragma once

// What `brin` asks of the window, and the answer.

#include "platform/json/Json.h"

#include <QMap>

/// With these a project's framework is told which environment to use, and so which database.
inline const QStringList environmentVariableNames { "RAILS_ENV", "RACK_ENV", "DJANGO_SETTINGS_MODULE", "APP_ENV",
                                                    "NODE_ENV" };

/// What is needed to run a Prisma project's own program. The URL and the variables hold secrets: never show them.
struct PrismaProjectContext {
    QString schemaPath;
    QString datasourceURL;
    QMap<QString, QString> datasourceEnvironment;
    QString nodePath;

    /// The PostgreSQL schema that the URL names, else "public".
    QString defaultSchema() const;

    bool operator==(const PrismaProjectContext &) const = default;
};
void to_json(Json &json, const PrismaProjectContext &context);
void from_json(const Json &json, PrismaProjectContext &context);

/// `type`, `sslMode` and `environment` are raw values. They travel as texts because the window says what an unknown
/// one means.
struct CLIConnectRequest {
    QString type;
    QString host;
    qint64 port = 0;
    QString user;
    std::optional<QString> password;
    QString database;
    std::optional<QString> filePath;
    QString sslMode;
    /// Present when nobody has named `sslMode`: a saved connection then keeps its own.
    std::optional<bool> assumesSSLMode;
    QString environment;
    /// Where the sender found all this.
    QString source;
    /// Has no effect, but must be sent.
    bool newWindow = false;
    std::optional<QString> orm;
    /// Relative to `projectRoot`.
    std::optional<QString> configPath;
    std::optional<QString> projectRoot;
    std::optional<PrismaProjectContext> prismaContext;
    /// Why a Prisma project comes without its context.
    std::optional<QString> prismaContextError;
    /// Those of `environmentVariableNames` under which this database was found.
    std::optional<std::map<std::string, QString>> environmentVariables;

    bool operator==(const CLIConnectRequest &) const = default;
};
void to_json(Json &json, const CLIConnectRequest &request);
void from_json(const Json &json, CLIConnectRequest &request);

/// Also the answer to a line that is no request at all.
struct CLIConnectResponse {
    bool success = false;
    std::optional<QString> error;

    bool operator==(const CLIConnectResponse &) const = default;
};
void to_json(Json &json, const CLIConnectResponse &response);
void from_json(const Json &json, CLIConnectResponse &response);
