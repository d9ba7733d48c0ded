#pragma once

#include "platform/Error.h"

#include <QCoroTask>
#include <QUrl>
#include <chrono>
#include <functional>
#include <stop_token>

/// No whole reply came: the server was not reached, stayed silent, broke off or pointed to another site.
class HttpError final : public Error {
public:
    using Error::Error;

    static HttpError brokenOff(const QString &host, const QString &reason);
    static HttpError timedOut(const QString &host, std::chrono::milliseconds silence);

    bool isTimeOut() const { return m_isTimeOut; }

private:
    bool m_isTimeOut = false;
};

struct HttpResponse {
    int status = 0;
    /// Empty when it went to `onLine`.
    QByteArray body;
};

using HttpHeaders = QList<std::pair<QByteArray, QByteArray>>;

/// One request, through the user's proxy if there is one. Redirects are followed within the same origin only, so that a
/// key never travels to another host.
struct HttpRequest {
    QByteArray method = "GET";
    QUrl url;
    HttpHeaders headers;
    QByteArray body;
    /// The longest silence of the server, not the time for the whole.
    std::chrono::milliseconds timeout = std::chrono::seconds(60);
    /// When set, gets the lines of a reply with status 200 as they arrive, without their ends. What it throws ends
    /// the request and is its failure.
    std::function<void(const QByteArray &)> onLine;

    /// Every status is a response. Throws HttpError, or UserCancelled after a stop. For the main thread.
    QCoro::Task<HttpResponse> send(std::stop_token stop = {}) const;
};
