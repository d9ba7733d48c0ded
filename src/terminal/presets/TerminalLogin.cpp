#include "terminal/presets/TerminalLogin.h"

#include <QUrl>

namespace {

QString hostOf(const TerminalLogin &login) { return login.loopbackPort ? "127.0.0.1" : login.connection.host; }

QString portOf(const TerminalLogin &login)
{
    return QString::number(login.loopbackPort ? *login.loopbackPort : login.connection.port);
}

QString percentEncoded(const QString &text) { return QUrl::toPercentEncoding(text); }

/// A line break would begin another option, and some options run programs.
QString optionValue(QString text)
{
    return '"' + text.replace('\\', "\\\\").replace('"', "\\\"").replace('\n', "\\n").replace('\r', "\\r") + '"';
}

}

QProcessEnvironment TerminalLogin::environment() const
{
    QProcessEnvironment variables;
    switch (connection.type) {
    case DatabaseType::postgresql:
        variables.insert("PGHOST", hostOf(*this));
        variables.insert("PGPORT", portOf(*this));
        variables.insert("PGUSER", connection.user);
        variables.insert("PGDATABASE", connection.database);
        variables.insert("PGSSLMODE", rawValue(connection.sslMode));
        if (password)
            variables.insert("PGPASSWORD", *password);
        if (loopbackPort && connection.sslMode == SSLMode::verifyFull) { // the certificate must still name the server
            variables.insert("PGHOST", connection.host);
            variables.insert("PGHOSTADDR", hostOf(*this));
        }
        break;
    case DatabaseType::mysql:
        variables.insert("MYSQL_HOST", hostOf(*this));
        variables.insert("MYSQL_TCP_PORT", portOf(*this));
        variables.insert("MYSQL_USER", connection.user);
        break;
    case DatabaseType::sqlite:
        if (connection.filePath)
            variables.insert("BRINDLE_SQLITE_FILE", *connection.filePath);
        break;
    case DatabaseType::mongodb: variables.insert("BRINDLE_MONGO_URI", mongoURI()); break;
    }
    return variables;
}

QString TerminalLogin::mongoURI() const
{
    const bool usesSRV = !loopbackPort && connection.mongoUseSrv == true;
    QString uri = usesSRV ? "mongodb+srv://" : "mongodb://";
    if (!connection.user.isEmpty()) {
        const QString secret = password.value_or("");
        uri += percentEncoded(connection.user) + (secret.isEmpty() ? "" : ':' + percentEncoded(secret)) + '@';
    }
    const QString host = hostOf(*this);
    uri += host.count(':') > 1 && !host.contains('[') ? '[' + host + ']' : host;
    if (!usesSRV)
        uri += ':' + portOf(*this);
    if (!connection.database.isEmpty())
        uri += '/' + percentEncoded(connection.database);

    QStringList options;
    if (const QString name = connection.mongoReplicaSet.value_or(""); !name.isEmpty())
        options << "replicaSet=" + percentEncoded(name);
    if (connection.mongoTLS == true)
        options << "tls=true";
    if (const QString name = connection.mongoAuthSource.value_or(""); !name.isEmpty())
        options << "authSource=" + percentEncoded(name);
    return options.isEmpty() ? uri : uri + '?' + options.join('&');
}

QString TerminalLogin::mySQLOptionFile() const
{
    QStringList lines { "[client]", "user=" + optionValue(connection.user) };
    if (password && !password->isEmpty())
        lines << "password=" + optionValue(*password);
    lines << "host=" + optionValue(hostOf(*this)) << "port=" + portOf(*this);
    lines << "protocol=TCP"; // "localhost" would mean a socket file, whatever the port
    // MariaDB's word and MySQL's. Neither client can check another name than the one that it dials.
    if (!loopbackPort && connection.sslMode == SSLMode::verifyFull)
        lines << "loose-ssl-verify-server-cert" << "loose-ssl-mode=VERIFY_IDENTITY";
    return lines.join('\n') + '\n';
}
