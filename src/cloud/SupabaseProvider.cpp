#include "cloud/SupabaseProvider.h"

#include "cloud/CloudErrors.h"
#include "model/UserSettings.h"
#include "net/HttpRequest.h"
#include "net/ThisMachine.h"
#include "platform/Log.h"
#include "platform/json/Json.h"

namespace {

constexpr auto authorizeEndpoint = "/v1/oauth/authorize";
constexpr auto tokenEndpoint = "/v1/oauth/token";
constexpr auto organizationsEndpoint = "/v1/organizations";
constexpr auto projectsEndpoint = "/v1/projects";

bool keepsTokensPrivate(const QUrl &address)
{
    return address.scheme() == "https" || (address.scheme() == "http" && isOnThisMachine(address.host()));
}

bool isSuccess(const HttpResponse &response) { return response.status >= 200 && response.status < 300; }

OAuthTokens parseTokens(const QByteArray &answer)
{
    constexpr double longestLifetime = 10 * 365 * 86'400;
    try {
        const Json json = parseJson(answer);
        const double lifetime = std::clamp(json.at("expires_in").get<double>(), 0.0, longestLifetime);
        return { json.at("access_token").get<QString>(), json.at("refresh_token").get<QString>(),
                 currentTimestamp() + std::chrono::seconds(qint64(lifetime)) };
    } catch (const std::exception &error) {
        throw Error("Supabase tokens parse: " + errorMessage(error));
    }
}

Json::array_t parseList(const QByteArray &answer) { return parseJson(answer).get<Json::array_t>(); }

void requireListing(const HttpResponse &response, const QString &things)
{
    if (response.status == 200)
        return;
    if (response.status == 401)
        throw SignInExpired();
    throw Error(QString("Supabase did not list the %1 (HTTP %2).").arg(things).arg(response.status));
}

SupabaseProvider::Identity identityOf(const Json::array_t &organizations)
{
    const Json &first = organizations.front();
    const QString handle = optionalField<QString>(first, "slug").value_or(first.at("id").get<QString>());
    const QString others = organizations.size() > 1 ? QString(" (+%1 more)").arg(organizations.size() - 1) : QString();
    return { handle + "@supabase", first.at("name").get<QString>() + others };
}

struct ListedProject {
    CloudProject project;
    std::optional<QString> organizationID;
};

CloudProject makeCloudProject(const Json &json, const QUuid &accountID)
{
    CloudProject project { .id = json.at("id").get<QString>(),
                           .accountID = accountID,
                           .displayName = json.at("name").get<QString>(),
                           .region = optionalField<QString>(json, "region"),
                           .status = optionalField<QString>(json, "status").value_or("") };
    if (project.region) {
        project.host = "aws-0-" + *project.region + ".pooler.supabase.com";
        project.isHostGuessed = true;
        project.user = "postgres." + project.id;
    } else {
        const auto host = optionalField<QString>(json.value("database", Json()), "host");
        project.host = host.value_or("db." + project.id + ".supabase.co");
        project.user = "postgres";
    }
    return project;
}

/// Of a project that is listed twice the first counts.
QList<ListedProject> parseProjects(const QByteArray &answer, const QUuid &accountID)
{
    try {
        QList<ListedProject> listed;
        for (const Json &json : parseList(answer)) {
            const CloudProject project = makeCloudProject(json, accountID);
            if (std::ranges::none_of(listed, [&](const ListedProject &each) { return each.project.id == project.id; }))
                listed.append({ project, optionalField<QString>(json, "organization_id") });
        }
        return listed;
    } catch (const std::exception &error) {
        throw Error("Supabase projects parse: " + errorMessage(error));
    }
}

}

bool SupabaseProvider::isSetUp() { return !settings().value(UserSettings::supabaseClientID).isEmpty(); }

QCoro::Task<SupabaseProvider> SupabaseProvider::configured()
{
    SupabaseProvider provider;
    provider.m_clientID = settings().value(UserSettings::supabaseClientID);
    if (!isSetUp())
        throw Error("No Supabase application is set up. Enter its client identifier in Settings, Cloud Accounts.");
    provider.m_address = settings().value(UserSettings::supabaseAPIAddress);
    if (provider.m_address.endsWith('/'))
        provider.m_address.chop(1);
    if (!keepsTokensPrivate(QUrl(provider.m_address)))
        throw Error("The API address must begin with https://. Correct it in Settings, Cloud Accounts.");
    provider.m_clientSecret = (co_await CloudSecrets::read(CloudSecrets::clientSecretAccount)).value_or("");
    co_return provider;
}

// Signing in

/// QUrlQuery would leave a "+" as it is, which the server reads as a blank.
QByteArray SupabaseProvider::encoded(const Form &form)
{
    QByteArrayList items;
    for (const auto &[name, value] : form)
        items << name + '=' + QUrl::toPercentEncoding(value, ":/");
    return items.join('&');
}

QUrl SupabaseProvider::authorizationURL(const QUrl &redirect, const QString &challenge, const QString &state,
                                        bool forcePromptLogin) const
{
    const QByteArray query = encoded({ { "client_id", m_clientID },
                                       { "response_type", "code" },
                                       { "redirect_uri", redirect.toString() },
                                       { "code_challenge", challenge },
                                       { "code_challenge_method", "S256" },
                                       { "state", state } });
    return { m_address + authorizeEndpoint + '?' + query + "&scope=projects:read+database:read+organizations:read"
             + (forcePromptLogin ? "&prompt=login" : "") };
}

QCoro::Task<HttpResponse> SupabaseProvider::requestTokens(Form form, std::stop_token stop) const
{
    form.append({ "client_id", m_clientID });
    if (!m_clientSecret.isEmpty())
        form.append({ "client_secret", m_clientSecret });
    return HttpRequest {
        .method = "POST",
        .url = QUrl(m_address + tokenEndpoint),
        .headers = { { "Content-Type", "application/x-www-form-urlencoded" }, { "Accept", "application/json" } },
        .body = encoded(form),
    }
        .send(stop);
}

QCoro::Task<OAuthTokens> SupabaseProvider::exchangeCode(QString code, QString verifier, QUrl redirect,
                                                        std::stop_token stop) const
{
    const Form form { { "grant_type", "authorization_code" },
                      { "code", code },
                      { "code_verifier", verifier },
                      { "redirect_uri", redirect.toString() } };
    const HttpResponse response = co_await requestTokens(form, stop);
    if (!isSuccess(response))
        throw Error(QString("Supabase refused the sign-in (HTTP %1).").arg(response.status));
    co_return parseTokens(response.body);
}

QCoro::Task<OAuthTokens> SupabaseProvider::refreshTokens(QString refreshToken, std::stop_token stop) const
{
    const Form form { { "grant_type", "refresh_token" }, { "refresh_token", refreshToken } };
    const HttpResponse response = co_await requestTokens(form, stop);
    if (isSuccess(response))
        co_return parseTokens(response.body);
    logError("Supabase",
             "refresh failed: HTTP " + QString::number(response.status) + excerptForLog(response.body, refreshToken));
    throw SignInExpired();
}

/// A server may quote what it was sent.
QString SupabaseProvider::excerptForLog(const QByteArray &answer, const QString &token) const
{
    QByteArray text = answer;
    for (const QString &secret : { token, m_clientSecret }) {
        if (!secret.isEmpty())
            text.replace(secret.toUtf8(), "[REDACTED]");
    }
    return " body=" + QString::fromUtf8(text.left(512));
}

// Listing

QCoro::Task<HttpResponse> SupabaseProvider::get(const QString &path, const QString &accessToken, std::stop_token stop,
                                                std::chrono::seconds timeout) const
{
    const HttpHeaders headers { { "Authorization", "Bearer " + accessToken.toUtf8() },
                                { "Accept", "application/json" } };
    return HttpRequest { .url = QUrl(m_address + path), .headers = headers, .timeout = timeout }.send(stop);
}

QCoro::Task<SupabaseProvider::Identity> SupabaseProvider::fetchIdentity(QString accessToken, std::stop_token stop) const
{
    const HttpResponse response = co_await get(organizationsEndpoint, accessToken, stop);
    requireListing(response, "organizations");
    try {
        if (const auto organizations = parseList(response.body); !organizations.empty())
            co_return identityOf(organizations);
    } catch (const std::exception &error) {
        logError("Supabase",
                 "organizations parse error: " + errorMessage(error) + excerptForLog(response.body, accessToken));
        throw Error("Supabase organizations parse: " + errorMessage(error));
    }
    throw Error("Supabase: no organizations accessible to this OAuth account");
}

QCoro::Task<QList<CloudProject>> SupabaseProvider::fetchProjects(QUuid accountID, QString accessToken,
                                                                 std::stop_token stop) const
{
    const HttpResponse response = co_await get(projectsEndpoint, accessToken, stop);
    requireListing(response, "projects");
    QHash<QString, std::optional<QString>> organizationNames;
    std::vector<QCoro::Task<CloudProject>> listing; // all at once: there may be many
    for (ListedProject &listed : parseProjects(response.body, accountID)) {
        if (const auto &id = listed.organizationID) {
            if (!organizationNames.contains(*id))
                organizationNames.insert(*id, co_await fetchOrganizationName(*id, accessToken, stop));
            listed.project.orgName = organizationNames.value(*id);
        }
        listing.push_back(withPooler(*this, listed.project, accessToken, stop));
    }
    QList<CloudProject> projects;
    for (QCoro::Task<CloudProject> &project : listing)
        projects << co_await std::move(project);
    co_return projects;
}

QCoro::Task<CloudProject> SupabaseProvider::withPooler(SupabaseProvider self, CloudProject project, QString accessToken,
                                                       std::stop_token stop)
{
    if (!project.region)
        co_return project;
    try {
        const QString path = QString("%1/%2/config/database/pooler")
                                 .arg(projectsEndpoint, QString(QUrl::toPercentEncoding(project.id)));
        const HttpResponse response = co_await self.get(path, accessToken, stop, std::chrono::seconds(10));
        if (response.status == 200) {
            for (const Json &pooler : parseList(response.body)) {
                if (pooler.at("database_type").get<QString>() == "PRIMARY") {
                    project.host = pooler.at("db_host").get<QString>();
                    project.isHostGuessed = false;
                }
            }
        }
    } catch (const std::exception &error) {
        if (isCancellation(error))
            throw;
        logError("Supabase", "pooler of " + project.id + ": " + errorMessage(error));
    }
    co_return project;
}

QCoro::Task<std::optional<QString>> SupabaseProvider::fetchOrganizationName(QString id, QString accessToken,
                                                                            std::stop_token stop) const
{
    if (id.count('.') == id.size()) // no encoding makes a segment of "" or ".."
        co_return std::nullopt;
    try {
        const QString path = organizationsEndpoint + ('/' + QUrl::toPercentEncoding(id));
        if (const HttpResponse response = co_await get(path, accessToken, stop); response.status == 200)
            co_return parseJson(response.body).at("name").get<QString>();
    } catch (const std::exception &error) {
        if (isCancellation(error))
            throw;
    }
    co_return std::nullopt;
}
