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

Address Address::ofSQLiteFile(const QString &path) { return { .type = DatabaseType::sqlite, .database = path }; }

static void refuseWhatCannotTravel(const Connection &mongo, const QString &url)
{
    static const QRegularExpression option(R"([?&;](authSource=|(tls|ssl)=true))",
                                           QRegularExpression::CaseInsensitiveOption);
    if (url.startsWith("mongodb+srv", Qt::CaseInsensitive) || mongo.mongoHosts || url.contains(option))
        throw CannotTell("brin cannot pass on this URL's options. Add the connection in Brindle.");
}

Address Address::fromURL(const QString &text)
{
    static const QRegularExpression leadingSlashes(R"(\A//)");
    static const QRegularExpression emptyHost(R"(\A((?:[^/]*@)?)(?=(?::\d+)?(?:[/?]|\z))(?![^?]*@))");
    static const QString noHost = "no-host.invalid";

    const QString url = text.trimmed();
    if (!looksLikeURL(url))
        throw CannotTell("its address is no URL");
    const DatabaseType type = engineCalled(url.section(':', 0, 0));
    QString rest = url.section(':', 1).remove(leadingSlashes);
    if (type == DatabaseType::sqlite)
        return { .type = type, .database = rest.section('?', 0, 0), .url = url };

    const PastedURL pasted = PastedURL::read(rawValue(type) + "://" + rest.replace(emptyHost, "\\1" + noHost));
    if (!pasted.connection)
        throw CannotTell(pasted.problem);
    const Connection &connection = *pasted.connection;
    if (type == DatabaseType::mongodb)
        refuseWhatCannotTravel(connection, url);

    const QUrlQuery options(rest.section('@', -1).section('?', 1));
    const bool namesPort = rest.section('@', -1).contains(':' + QString::number(connection.port));
    return { .type = type,
             .host = connection.host == noHost ? options.queryItemValue("host", QUrl::FullyDecoded) : connection.host,
             .port = namesPort ? std::optional(connection.port) : std::nullopt,
             .user = connection.user,
             .password = pasted.password,
             .database = connection.database,
             .sslMode = options.hasQueryItem("sslmode") ? std::optional(connection.sslMode) : std::nullopt,
             .url = url };
}
