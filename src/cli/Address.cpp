#include "cli/Address.h"

#include "model/connection/PastedURL.h"

#include <QRegularExpression>
#include <QUrlQuery>

bool looksLikeURL(const QString &text)
{
    static const QRegularExpression scheme(R"(\A[A-Za-z][\w+-]*:)");
    return text.contains(scheme);
}

DatabaseType engineCalled(const QString &word)
{
    static const std::pair<DatabaseType, QStringList> engines[] = {
        { DatabaseType::postgresql, { "postgres", "postgresql", "postgresql_psycopg2", "pg", "pgsql", "postgis" } },
        { DatabaseType::mysql, { "mysql", "mysql2", "mariadb", "trilogy" } },
        { DatabaseType::sqlite, { "sqlite", "sqlite3", "better-sqlite3", "file" } },
        { DatabaseType::mongodb, { "mongodb", "mongodb+srv" } },
    };
    for (const auto &[type, words] : engines) {
        if (words.contains(word, Qt::CaseInsensitive))
            return type;
    }
    throw CannotTell(word + " is not supported");
}

std::optional<qint64> portNumber(const QString &text)
{
    if (text.isEmpty())
        return std::nullopt;
    if (const QString problem = portProblem(text); !problem.isEmpty())
        throw CannotTell(problem);
    return text.toInt();
}

Address Address::ofSQLiteFile(const QString &path) { return { .type = DatabaseType::sqlite, .database = path }; }

static void refuseWhatCannotTravel(const Connection &mongo, const QString &url)
{
    static const QRegularExpression option(R"([?&;](authSource=|(tls|ssl)=true))",
                                           QRegularExpression::CaseInsensitiveOption);
    if (url.startsWith("mongodb+srv", Qt::CaseInsensitive) || mongo.mongoHosts || url.contains(option))
        throw CannotTell("brin cannot pass on this URL's options. Add the connection in Brindle.");
}

/// As in the drivers, an option wins over the part that it stands for.
static void applyOptions(Address &address, const QUrlQuery &options)
{
    for (const auto &[part, name] : { std::pair { &Address::host, "host" },
                                      { &Address::host, "socket" },
                                      { &Address::host, "socketPath" },
                                      { &Address::user, "user" },
                                      { &Address::password, "password" },
                                      { &Address::database, "dbname" } }) {
        if (options.hasQueryItem(name))
            address.*part = options.queryItemValue(name, QUrl::FullyDecoded);
    }
    if (options.hasQueryItem("port"))
        address.port = portNumber(options.queryItemValue("port"));
}

Address Address::fromURL(const QString &text)
{
    static const QRegularExpression leadingSlashes(R"(\A//)");
    // No URL parser takes these two for a host: nothing, and the encoded folder of a socket.
    static const QRegularExpression oddHost(
        R"(\A((?:[^/]*@)?)((?:%2[Ff][^/?:@]*)?)(?=(?::\d+)?(?:[/?]|\z))(?![^?]*@))");
    static const QString noHost = "no-host.invalid";

    const QString url = text.trimmed();
    if (!looksLikeURL(url))
        throw CannotTell("its address is no URL");
    const DatabaseType type = engineCalled(url.section(':', 0, 0));
    QString rest = url.section(':', 1).remove(leadingSlashes);
    if (type == DatabaseType::sqlite)
        return { .type = type, .database = rest.section('?', 0, 0), .url = url };

    const QString socketFolder = QUrl::fromPercentEncoding(oddHost.match(rest).captured(2).toUtf8());
    const PastedURL pasted = PastedURL::read(rawValue(type) + "://" + rest.replace(oddHost, "\\1" + noHost));
    if (!pasted.connection)
        throw CannotTell(pasted.problem);
    const Connection &connection = *pasted.connection;
    if (type == DatabaseType::mongodb)
        refuseWhatCannotTravel(connection, url);

    const QString behindLogin = pasted.password.contains('?') ? rest.section('@', -1) : rest;
    const QUrlQuery options(behindLogin.section('?', 1));
    // The "@" ends a password that was taken for a port and a database.
    if (connection.user.isEmpty() && pasted.password.isEmpty()
        && rest.section('?', 0, 0).contains(QRegularExpression(":.*@")))
        throw CannotTell("its URL cannot be read");
    const bool namesPort = connection.port != defaultPort(type)
        || rest.section('@', -1).contains(':' + QString::number(connection.port));
    Address address { .type = type,
                      .host = connection.host == noHost ? socketFolder : connection.host,
                      .port = namesPort ? std::optional(connection.port) : std::nullopt,
                      .user = connection.user,
                      .password = pasted.password,
                      .database = connection.database,
                      .sslMode = pasted.namesSSLMode ? std::optional(connection.sslMode) : std::nullopt,
                      .url = url };
    applyOptions(address, options);
    return address;
}
