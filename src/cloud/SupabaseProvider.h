#pragma once

#include "cloud/CloudSecrets.h"

#include <QUrl>
#include <stop_token>

struct HttpResponse;

/// Supabase's management API, as the application that the user has registered there. Its requests throw HttpError,
/// UserCancelled after a stop, and Error for an answer of no use. It must outlive them.
class SupabaseProvider {
public:
    struct Identity {
        QString userEmail;
        QString displayName;
    };

    static constexpr auto callbackPath = "/oauth/supabase/callback";

    /// Whether the settings name an application.
    static bool isSetUp();
    /// From the settings and the Keychain. Throws when no application is set up.
    static QCoro::Task<SupabaseProvider> configured();

    QUrl authorizationURL(const QUrl &redirect, const QString &challenge, const QString &state,
                          bool forcePromptLogin) const;
    QCoro::Task<OAuthTokens> exchangeCode(QString code, QString verifier, QUrl redirect, std::stop_token stop) const;
    /// Throws SignInExpired when it is refused.
    QCoro::Task<OAuthTokens> refreshTokens(QString refreshToken, std::stop_token stop) const;

    /// The API tells nothing of the user, so the first organization names the account.
    QCoro::Task<Identity> fetchIdentity(QString accessToken, std::stop_token stop) const;
    /// With the names of those organizations that could be looked up.
    QCoro::Task<QList<CloudProject>> fetchProjects(QUuid accountID, QString accessToken, std::stop_token stop) const;

private:
    using Form = QList<std::pair<QByteArray, QString>>;

    SupabaseProvider() = default;

    static QByteArray encoded(const Form &form);
    QCoro::Task<HttpResponse> requestTokens(Form form, std::stop_token stop) const;
    QCoro::Task<HttpResponse> get(const QString &path, const QString &accessToken, std::stop_token stop,
                                  std::chrono::seconds timeout = std::chrono::seconds(60)) const;
    /// Where the project's pooler is, which no rule tells. Leaves the guess when the API does not say.
    static QCoro::Task<CloudProject> withPooler(SupabaseProvider self, CloudProject project, QString accessToken,
                                                std::stop_token stop);
    QCoro::Task<std::optional<QString>> fetchOrganizationName(QString id, QString accessToken,
                                                              std::stop_token stop) const;
    QString excerptForLog(const QByteArray &answer, const QString &token) const;

    /// Without a slash at its end.
    QString m_address;
    QString m_clientID;
    QString m_clientSecret;
};
