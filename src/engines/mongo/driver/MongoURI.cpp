#include "engines/mongo/driver/MongoURI.h"

#include <QRegularExpression>
#include <QUrl>

namespace {

QString percentEncodeUserInfo(const QString &text) { return QUrl::toPercentEncoding(text, "!$&'()*+,;="); }

QString passwordPart(const std::optional<QString> &password)
{
    return password && !password->isEmpty() ? ':' + percentEncodeUserInfo(*password) : QString();
}

/// A URI is stored without its password. It goes back in where the URI names a user and no password. The user part
/// reaches to the last "@" before the hosts, while the driver would end it at the first.
QString withPassword(QString uri, const std::optional<QString> &password)
{
    static const QRegularExpression userPart(R"(\A[^:/]+://\K[^/?]+(?=@))");
    const auto match = userPart.match(uri);
    if (!match.hasMatch())
        return uri;
    const QString user = match.captured().replace('@', "%40");
    return uri.replace(match.capturedStart(), match.capturedLength(),
                       user.contains(':') ? user : user + passwordPart(password));
}

QString hostList(const Connection &connection)
{
    if (connection.mongoHosts && !connection.mongoHosts->isEmpty())
        return connection.mongoHosts->join(',');
    if (connection.host.isEmpty())
        return {};
    const bool isBareIPv6 = connection.host.count(':') > 1 && !connection.host.contains('[');
    const QString host = isBareIPv6 ? '[' + connection.host + ']' : connection.host;
    return connection.port == 0 || connection.mongoUseSrv == true ? host
                                                                  : host + ':' + QString::number(connection.port);
}

QString optionsPart(const Connection &connection)
{
    QStringList options;
    const auto add = [&options](const QString &key, const std::optional<QString> &value) {
        if (value && !value->isEmpty())
            options.append(key + '=' + QUrl::toPercentEncoding(*value, "!$'()*,/:;?@"));
    };
    add("authSource", connection.mongoAuthSource);
    add("authMechanism", connection.mongoAuthMechanism);
    add("replicaSet", connection.mongoReplicaSet);
    add("readPreference", connection.mongoReadPreference);
    add("w", connection.mongoWriteConcern);
    if (connection.mongoTLS)
        add("tls", *connection.mongoTLS ? "true" : "false");
    return options.isEmpty() ? QString() : '?' + options.join('&');
}

}

std::optional<QString> buildURI(const Connection &connection, const std::optional<QString> &password)
{
    if (connection.connectionString && !connection.connectionString->isEmpty())
        return withPassword(*connection.connectionString, password);
    const QString hosts = hostList(connection);
    if (hosts.isEmpty())
        return std::nullopt;

    QString uri = connection.mongoUseSrv == true ? "mongodb+srv://" : "mongodb://";
    if (!connection.user.isEmpty())
        uri += percentEncodeUserInfo(connection.user) + passwordPart(password) + '@';
    uri += hosts;
    if (!connection.database.isEmpty())
        uri += '/' + QUrl::toPercentEncoding(connection.database);
    return uri + optionsPart(connection);
}
