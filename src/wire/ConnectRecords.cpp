#include "wire/ConnectRecords.h"

#include "platform/json/JsonFields.h"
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

static void requestFields(auto &request, const auto &field)
{
    field("type", request.type);
    field("host", request.host);
    field("port", request.port);
    field("user", request.user);
    field("database", request.database);
    field("sslMode", request.sslMode);
    field("environment", request.environment);
    field("source", request.source);
    field("newWindow", request.newWindow);
    field("password", request.password);
    field("filePath", request.filePath);
    field("orm", request.orm);
    field("configPath", request.configPath);
    field("projectRoot", request.projectRoot);
    field("prismaContext", request.prismaContext);
    field("prismaContextError", request.prismaContextError);
    field("assumesSSLMode", request.assumesSSLMode);
    field("environmentVariables", request.environmentVariables);
}

void to_json(Json &json, const CLIConnectRequest &request) { requestFields(request, FieldWriter { json }); }

void from_json(const Json &json, CLIConnectRequest &request)
{
    if (!std::holds_alternative<qint64>(json.at("port").get<AnyCodableValue>().value))
        throw JsonError("The port is no whole number");
    requestFields(request, FieldReader { json });
}

static void responseFields(auto &response, const auto &field)
{
    field("success", response.success);
    field("error", response.error);
}

void to_json(Json &json, const CLIConnectResponse &response) { responseFields(response, FieldWriter { json }); }

void from_json(const Json &json, CLIConnectResponse &response) { responseFields(response, FieldReader { json }); }
