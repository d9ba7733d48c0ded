#include "support/CloudService.h"

#include "model/UserSettings.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "platform/UUID.h"
#include "platform/json/Json.h"
#include "support/KeyRing.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

#include <csignal>

static QString shopPort()
{
    static const qint64 port = [] {
        const TestDatabase database = PostgreSQLServer::startWithTLS(Certificates::Kind::good);
        PostgreSQLServer::query(database,
                                QString("CREATE USER postgres PASSWORD '%1'").arg(CloudService::shopPassword));
        PostgreSQLServer::query(database, "CREATE TABLE orders (id int); ALTER TABLE orders OWNER TO postgres");
        return database.connection.port;
    }();
    return QString::number(port);
}

CloudService::CloudService(Databases databases)
    : m_server(TestRun::startServer("cloud", databases == Databases::shop ? QStringList(shopPort()) : QStringList()))
{
    KeyRing::use();
    settings().setValue(UserSettings::supabaseClientID, "brindle-tests");
    settings().setValue(UserSettings::supabaseAPIAddress, QString("http://127.0.0.1:%1").arg(m_server.port));
}

QUuid CloudService::saveLinkedAccount(const QString &status)
{
    const QUuid id = QUuid::createUuid();
    const Json account { { "createdAt", "2024-05-01T12:30:00Z" },
                         { "id", id },
                         { "provider", "supabase" },
                         { "status", status },
                         { "userEmail", "acme@supabase" } };
    writeFileAtomically(applicationSupportFolder() + "/cloud-accounts.json", jsonBytes(Json::array({ account })));
    const Json tokens { { "accessToken", "old-access" }, { "refreshToken", "old+refresh" }, { "expiresAt", 0 } };
    wait(keychainSave(jsonBytes(tokens), "cloud." + uuidText(id) + ".tokens"));
    return id;
}

void CloudService::revokeTokens() const { writeFileAtomically(m_server.folder + "/revoked", QByteArray()); }

void CloudService::setProjects(const QByteArray &json) const
{
    writeFileAtomically(m_server.folder + "/projects.json", json);
}

void CloudService::stop()
{
    if (m_server.processGroup)
        kill(pid_t(std::exchange(m_server.processGroup, 0)), SIGKILL);
}

QStringList CloudService::requests() const
{
    return QString(readFile(m_server.folder + "/requests").value_or("")).split('\n', Qt::SkipEmptyParts);
}
