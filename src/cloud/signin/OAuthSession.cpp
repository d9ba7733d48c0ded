#include "cloud/signin/OAuthSession.h"

#include "cloud/signin/LocalCallbackServer.h"
#include "platform/Error.h"
#include "platform/waiting/Stopping.h"

#include <QCryptographicHash>
#include <QDesktopServices>
#include <QRandomGenerator>

namespace {

QString randomText(int length, const QString &marks)
{
    const QString alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789" + marks;
    QString text;
    while (text.size() < length)
        text += alphabet[QRandomGenerator::system()->bounded(alphabet.size())];
    return text;
}

QString pkceS256Challenge(const QString &verifier)
{
    return QCryptographicHash::hash(verifier.toUtf8(), QCryptographicHash::Sha256)
        .toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
}

bool constantTimeEquals(const QString &left, const QString &right)
{
    if (left.size() != right.size())
        return false;
    int difference = 0;
    for (qsizetype index = 0; index < left.size(); ++index)
        difference |= left[index].unicode() ^ right[index].unicode();
    return difference == 0;
}

}

QCoro::Task<OAuthTokens> OAuthSession::authorize(SupabaseProvider provider, bool forcePromptLogin, std::stop_token stop)
{
    throwIfStopped(stop);
    const QString verifier = randomText(64, "-._~");
    const QString state = randomText(32, "-_");
    LocalCallbackServer server(SupabaseProvider::callbackPath);
    const QUrl page = provider.authorizationURL(server.url(), pkceS256Challenge(verifier), state, forcePromptLogin);
    if (!QDesktopServices::openUrl(page))
        throw Error("No web browser could be opened.");

    const auto answer = co_await server.waitForCallback(stop);
    if (answer.isEmpty())
        throw Error("The browser gave no usable answer. Try again.");
    if (!constantTimeEquals(answer.value("state"), state))
        throw Error("The browser's answer does not belong to this sign-in. Try again.");
    if (!answer.contains("code"))
        throw Error("Supabase did not grant access.");
    co_return co_await provider.exchangeCode(answer.value("code"), verifier, server.url(), stop);
}
