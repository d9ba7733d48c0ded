/*
 * Builds a new Connection from a URL. fromConnectionString picks a reader by the scheme: SQLite
 * gets a bare path, PostgreSQL and MySQL go through QUrl, and MongoDB is split by hand, since it
 * may list several hosts, each with a port. A reader returns nothing when the path or host is
 * missing. Except for SQLite, which names itself after the file, the name is set at the end from
 * the database or the host.
 */
#include "model/connection/ConnectionURL.h"

#include "model/connection/SSLParameters.h"
#include "platform/text/NumberText.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <QUrl>

namespace {

std::optional<Connection> fromSQLitePath(const QString &path)
{
    if (path.isEmpty())
        return std::nullopt;
    // Only the last suffix goes: "/data/shop.backup.db" gives "shop.backup".
    const QString name = QFileInfo(path).completeBaseName();
    return Connection { .name = name, .type = DatabaseType::sqlite, .database = name, .filePath = path };
}

std::optional<Connection> fromMongoURI(const QString &scheme, const QString &rest)
{
    const QString address = rest.section('?', 0, 0);
    const QString authority = address.section('/', 0, 0);
    // Without an "@" this is 0, and the whole authority is hosts.
    const qsizetype hostsStart = authority.lastIndexOf('@') + 1;
    const QString hostList = authority.mid(hostsStart);
    // An "@" further on is the end of a password that holds a "/" or "?" as typed; a part of it would be stored.
    const bool endsInsidePassword
        = hostsStart == 0 && rest.contains('@') && !QUrl("//" + hostList.section(',', 0, 0)).isValid();
    if (hostList.isEmpty() || endsInsidePassword)
        return std::nullopt;
    // qMax turns the -1 of a URL without "@" into 0, as left(-1) would return the whole authority
    // and make a host the user.
    const QString user = authority.left(qMax(hostsStart - 1, qsizetype(0))).section(':', 0, 0);
    const QStringList hosts = hostList.split(',', Qt::SkipEmptyParts);

    // From "ann:pw@a:27018,b/shop" come the user "ann", the database "shop" and, behind the
    // scheme, the string "ann@a:27018,b/shop". The host is "a:27018" until its port is split off
    // below. In the string the user stays encoded as typed.
    Connection connection { .type = DatabaseType::mongodb,
                            .host = hosts.value(0, hostList),
                            .user = percentDecodedIfValid(user),
                            .database = address.section('/', 1),
                            .connectionString
                            = scheme + "://" + (user.isEmpty() ? "" : user + '@') + rest.mid(hostsStart) };
    if (hosts.size() > 1)
        connection.mongoHosts = hosts;
    // SRV records supply the ports, so the port stays 0 and the host is not searched for one.
    if (scheme.endsWith("+srv", Qt::CaseInsensitive)) {
        connection.mongoUseSrv = true;
        return connection;
    }
    const qsizetype colon = connection.host.lastIndexOf(':');
    const auto port = colon < 0 ? std::nullopt : parseInteger(connection.host.mid(colon + 1).toStdString());
    connection.port = port.value_or(defaultPort(connection.type));
    // Without a number behind the colon the host stays whole, beside the default port.
    if (port)
        connection.host.truncate(colon);
    return connection;
}

std::optional<Connection> fromServerURL(DatabaseType type, const QString &text)
{
    const QUrl url(text, QUrl::StrictMode);
    // The query stays encoded until it is split, so that a "%26" in a value does not end it.
    const ServerURLParameters parameters(url.query(QUrl::FullyEncoded));
    // url.port() is -1 when the URL names none, so 0 is a port that was typed.
    if (!url.isValid() || url.host().isEmpty() || url.port() == 0 || !parameters.withWrongSSLMode.isEmpty())
        return std::nullopt;
    return Connection { .type = type,
                        .host = url.host(),
                        .port = url.port(defaultPort(type)),
                        .user = url.userName(),
                        .database = url.path().mid(1),
                        .sslMode = parameters.sslMode.value_or(SSLMode::prefer) };
}

}

QString percentDecodedIfValid(const QString &text)
{
    // "a%20b" becomes "a b", while "50%" and "%FF" stay as typed.
    static const QRegularExpression strayPercent("%(?![0-9A-Fa-f]{2})");
    const QByteArray decoded = QByteArray::fromPercentEncoding(text.toUtf8());
    return text.contains(strayPercent) || !decoded.isValidUtf8() ? text : QString::fromUtf8(decoded);
}

std::optional<Connection> Connection::fromConnectionString(const QString &text)
{
    const QString input = text.trimmed();
    const QString scheme = input.section("://", 0, 0).toLower();
    const QString rest = input.section("://", 1);
    if (scheme == "sqlite")
        return fromSQLitePath(rest);

    std::optional<Connection> connection;
    if (scheme == "mongodb" || scheme == "mongodb+srv")
        connection = fromMongoURI(input.left(scheme.size()), rest);
    else if (scheme == "postgresql" || scheme == "postgres")
        connection = fromServerURL(DatabaseType::postgresql, input);
    else if (scheme == "mysql" || scheme == "mariadb")
        connection = fromServerURL(DatabaseType::mysql, input);
    if (connection)
        connection->name = connection->database.isEmpty() ? connection->host : connection->database;
    return connection;
}
