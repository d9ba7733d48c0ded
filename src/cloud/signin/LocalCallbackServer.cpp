#include "cloud/signin/LocalCallbackServer.h"

#include "platform/Error.h"
#include "platform/waiting/Stopping.h"

#include <QCoreApplication>
#include <QTcpSocket>
#include <QUrlQuery>

namespace {

constexpr quint16 firstPort = 54897;
constexpr quint16 lastPort = 54900;
constexpr qsizetype longestRequest = 16'384;

QUrl callbackURL(quint16 port, const QString &path) { return { "http://localhost:" + QString::number(port) + path }; }

LocalCallbackServer::Parameters parametersOf(const QString &request, const QString &path)
{
    const QStringList words = request.section("\r\n", 0, 0).split(' ', Qt::SkipEmptyParts);
    const QUrl target("http://localhost" + words.value(1));
    if (words.value(0) != "GET" || target.path() != path)
        return {};
    LocalCallbackServer::Parameters parameters;
    for (const auto &[name, value] : QUrlQuery(target).queryItems(QUrl::FullyDecoded)) {
        if (!value.isEmpty())
            parameters.insert(name, value);
    }
    return parameters;
}

QByteArray makeResponse(const QByteArray &heading)
{
    const QByteArray page = R"(<!DOCTYPE html>
<html><head><meta charset="utf-8"><title>Brindle</title><style>
body { font-family: system-ui, sans-serif; background: #1a1a1a; color: white; margin: 0; height: 100vh;
       display: flex; align-items: center; justify-content: center; text-align: center; }
h1 { font-weight: 500; }
</style></head><body><div><h1>)"
        + heading + "</h1><p>You can close this tab and return to Brindle.</p></div></body></html>\n";
    return "HTTP/1.1 200 OK\r\nContent-Type: text/html; charset=utf-8\r\nContent-Length: "
        + QByteArray::number(page.size()) + "\r\nConnection: close\r\n\r\n" + page;
}

}

LocalCallbackServer::LocalCallbackServer(QString path) : m_path(std::move(path))
{
    for (quint16 port = firstPort; !listen(port); ++port) {
        if (port == lastPort) {
            throw Error(QString("Ports %1 to %2 are in use. Close the program that uses them and try again.")
                            .arg(firstPort)
                            .arg(lastPort));
        }
    }
    m_callback.start();
    for (QTcpServer *listener : { &m_ipv4, &m_ipv6 }) {
        connect(listener, &QTcpServer::newConnection, this, [this, listener] {
            while (QTcpSocket *socket = listener->nextPendingConnection()) {
                connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
                connect(socket, &QTcpSocket::readyRead, this, [this, socket] { handleRequest(socket); });
            }
        });
    }
}

/// "localhost" is both addresses. With another program on one of them, the browser could bring the code there.
bool LocalCallbackServer::listen(quint16 port)
{
    m_ipv4.close();
    return m_ipv4.listen(QHostAddress::LocalHost, port)
        && (m_ipv6.listen(QHostAddress::LocalHostIPv6, port)
            || m_ipv6.serverError() != QAbstractSocket::AddressInUseError);
}

QList<QUrl> LocalCallbackServer::possibleURLs(const QString &path)
{
    QList<QUrl> urls;
    for (quint16 port = firstPort; port <= lastPort; ++port)
        urls << callbackURL(port, path);
    return urls;
}

QUrl LocalCallbackServer::url() const { return callbackURL(m_ipv4.serverPort(), m_path); }

void LocalCallbackServer::handleRequest(QTcpSocket *socket)
{
    socket->disconnect(this);
    const QByteArray request = socket->readAll().left(longestRequest);
    if (!request.isValidUtf8())
        return socket->abort();
    const Parameters parameters = parametersOf(QString::fromUtf8(request), m_path);
    socket->setParent(qApp); // the page may still be on its way when this server goes
    socket->write(makeResponse(parameters.contains("code") ? "Authorized" : "OAuth callback error"));
    socket->disconnectFromHost();
    if (m_callback.addResult(parameters))
        m_callback.finish();
}

QCoro::Task<LocalCallbackServer::Parameters> LocalCallbackServer::waitForCallback(std::stop_token stop)
{
    const QFuture<Parameters> callback = m_callback.future();
    co_await waitAtMost(QFuture<void>(callback), std::chrono::minutes(5), stop);
    co_return callback.resultCount() > 0 ? callback.result() : Parameters();
}
