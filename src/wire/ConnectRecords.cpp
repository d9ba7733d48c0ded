#include "wire/ConnectRecords.h"

#include "wire/MCPRecords.h"

#include <QUrl>

QString PrismaProjectContext::defaultSchema() const
{
    const QString name = "schema";
    for (const QString &item : QUrl(datasourceURL).query(QUrl::FullyEncoded).split('&')) {
        if (item == name)
            break;
        if (item.startsWith(name + '='))
            return QUrl::fromPercentEncoding(item.section('=', 1).toUtf8());
    }
    return "public";
}

void to_json(Json &json, const PrismaProjectContext &context)
{
    Json variables = Json::object();
    for (const auto &[name, value] : context.datasourceEnvironment.asKeyValueRange())
        variables[name.toStdString()] = value;
    json = {
        { "schemaPath", context.schemaPath },
        { "datasourceURL", context.datasourceURL },
        { "datasourceEnvironment", variables },
        { "nodePath", context.nodePath },
    };
}

void from_json(const Json &json, PrismaProjectContext &context)
{
    context = {};
    json.at("schemaPath").get_to(context.schemaPath);
    json.at("datasourceURL").get_to(context.datasourceURL);
    for (const auto &[name, value] : json.at("datasourceEnvironment").get_ref<const Json::object_t &>())
        value.get_to(context.datasourceEnvironment[QString::fromStdString(name)]);
    json.at("nodePath").get_to(context.nodePath);
}

void to_json(Json &json, const CLIConnectRequest &request)
{
    json = {
        { "type", request.type },
        { "host", request.host },
        { "port", request.port },
        { "user", request.user },
        { "database", request.database },
        { "sslMode", request.sslMode },
        { "environment", request.environment },
        { "source", request.source },
        { "newWindow", request.newWindow },
    };
    setOptionalField(json, "password", request.password);
    setOptionalField(json, "filePath", request.filePath);
    setOptionalField(json, "orm", request.orm);
    setOptionalField(json, "configPath", request.configPath);
    setOptionalField(json, "projectRoot", request.projectRoot);
    setOptionalField(json, "prismaContext", request.prismaContext);
    setOptionalField(json, "prismaContextError", request.prismaContextError);
}

void from_json(const Json &json, CLIConnectRequest &request)
{
    json.at("type").get_to(request.type);
    json.at("host").get_to(request.host);
    request.port = std::get<qint64>(json.at("port").get<AnyCodableValue>().value); // 5432.5 is no port
    json.at("user").get_to(request.user);
    json.at("database").get_to(request.database);
    json.at("sslMode").get_to(request.sslMode);
    json.at("environment").get_to(request.environment);
    json.at("source").get_to(request.source);
    json.at("newWindow").get_to(request.newWindow);
    request.password = optionalField<QString>(json, "password");
    request.filePath = optionalField<QString>(json, "filePath");
    request.orm = optionalField<QString>(json, "orm");
    request.configPath = optionalField<QString>(json, "configPath");
    request.projectRoot = optionalField<QString>(json, "projectRoot");
    request.prismaContext = optionalField<PrismaProjectContext>(json, "prismaContext");
    request.prismaContextError = optionalField<QString>(json, "prismaContextError");
}

void to_json(Json &json, const CLIConnectResponse &response)
{
    json = { { "success", response.success } };
    setOptionalField(json, "error", response.error);
}

void from_json(const Json &json, CLIConnectResponse &response)
{
    json.at("success").get_to(response.success);
    response.error = optionalField<QString>(json, "error");
}
