#include "net/HttpRequest.h"

#include "net/ThisMachine.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"
#include "platform/waiting/Stopping.h"

#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QPromise>
#include <QTimer>

namespace {

/// A request on its way. Deletes itself when it has ended.
class Exchange final : public QObject {
public:
    Exchange(const HttpRequest &request, const QNetworkProxy &proxy, std::stop_token stop)
        : m_request(request),
          m_stop(stop),
          m_onStop(stop,
                   [this] { QMetaObject::invokeMethod(this, [this] { fail(UserCancelled()); }, Qt::QueuedConnection); })
    {
        QNetworkRequest sent(request.url);
        sent.setAttribute(QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::SameOriginRedirectPolicy);
        for (const auto &[name, value] : request.headers)
            sent.setRawHeader(name, value);
        m_promise.start();
        m_network.setProxy(proxy);
        m_reply = m_network.sendCustomRequest(sent, request.method, request.body);
        connect(m_reply, &QNetworkReply::readyRead, this, [this] { read(false); });
        connect(m_reply, &QNetworkReply::finished, this, [this] { read(true); });

        connect(m_reply, &QNetworkReply::readyRead, &m_silence, qOverload<>(&QTimer::start));
        connect(m_reply, &QNetworkReply::metaDataChanged, &m_silence, qOverload<>(&QTimer::start));
        m_silence.callOnTimeout(
            this, [this] { fail(HttpError::timedOut(m_request.url.host(), m_silence.intervalAsDuration())); });
        m_silence.start(request.timeout);
    }

    QFuture<HttpResponse> response() { return m_promise.future(); }

private:
    int status() const { return m_reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt(); }

    void read(bool isAtEnd)
    {
        try {
            if (m_reply->isOpen())
                m_received += m_reply->readAll();
            const bool isStreamed = m_request.onLine && status() == 200;
            if (isStreamed)
                deliverLines();
            throwIfTooLarge(m_received.size());
            if (!isAtEnd)
                return;
            throwIfIncomplete();
            if (isStreamed && !m_received.isEmpty()) {
                m_received += '\n';
                deliverLines();
            }
            m_promise.addResult(HttpResponse { status(), m_received });
            end();
        } catch (const std::exception &) {
            m_promise.setException(std::current_exception());
            end();
        }
    }

    void deliverLines()
    {
        qsizetype start = 0;
        for (qsizetype end = 0; (end = m_received.indexOf('\n', start)) >= 0; start = end + 1) {
            throwIfStopped(m_stop);
            throwIfTooLarge(end - start);
            const bool hasReturn = end > start && m_received[end - 1] == '\r';
            m_request.onLine(m_received.sliced(start, end - start - hasReturn));
        }
        m_received.remove(0, start);
    }

    /// Of a line or, where no lines are wanted, of the whole body.
    void throwIfTooLarge(qsizetype size) const
    {
        constexpr qsizetype limit = 8 << 20;
        if (size > limit)
            throw HttpError(m_request.url.host() + " sent more than Brindle takes in one piece.");
    }

    void throwIfIncomplete() const
    {
        const QString host = m_request.url.host();
        if (m_reply->error() == QNetworkReply::NoError || status() >= 400)
            return;
        if (m_reply->error() == QNetworkReply::InsecureRedirectError)
            throw HttpError(host + " redirected the request to another site, which was not followed.");
        if (status() != 0)
            throw HttpError::brokenOff(host, m_reply->errorString());
        throw HttpError("Could not reach " + host + ": " + m_reply->errorString());
    }

    void fail(const auto &error)
    {
        if (m_promise.future().isFinished())
            return;
        m_promise.setException(std::make_exception_ptr(error));
        end();
    }

    void end()
    {
        m_reply->disconnect(this);
        m_reply->abort();
        m_promise.finish();
        deleteLater();
    }

    const HttpRequest m_request;
    const std::stop_token m_stop;
    QPromise<HttpResponse> m_promise;
    /// One for each request: no cookie or login of one reaches another.
    QNetworkAccessManager m_network;
    QNetworkReply *m_reply = nullptr;
    QTimer m_silence;
    QByteArray m_received;
    const std::stop_callback<std::function<void()>> m_onStop;
};

/// As the desktop or the environment names it. That may take a while, since it may be a script on a server.
QNetworkProxy findProxy(const QUrl &url)
{
    return QNetworkProxyFactory::systemProxyForQuery(QNetworkProxyQuery(url)).first();
}

QCoro::Task<HttpResponse> sendThroughProxy(HttpRequest request, std::stop_token stop)
{
    QNetworkProxy proxy(QNetworkProxy::NoProxy);
    if (!isOnThisMachine(request.url.host()))
        proxy = co_await untilStopped(runInBackground(std::bind(findProxy, request.url)), stop);
    co_return co_await asTask((new Exchange(request, proxy, stop))->response());
}

}

HttpError HttpError::brokenOff(const QString &host, const QString &reason)
{
    return HttpError("The reply from " + host + " broke off: " + reason);
}

HttpError HttpError::timedOut(const QString &host, std::chrono::milliseconds silence)
{
    HttpError error(QString("The request timed out: %1 sent nothing for %2 seconds.")
                        .arg(host, QString::number(double(silence.count()) / 1000)));
    error.m_isTimeOut = true;
    return error;
}

QCoro::Task<HttpResponse> HttpRequest::send(std::stop_token stop) const { return sendThroughProxy(*this, stop); }
