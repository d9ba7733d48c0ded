#pragma once

#include <QCoroTask>
#include <QPromise>
#include <QTcpServer>
#include <QUrl>
#include <stop_token>

/// Takes the browser's redirect at the end of one sign-in. It listens on loopback only, for as long as it lives.
class LocalCallbackServer final : public QObject {
public:
    using Parameters = QHash<QString, QString>;

    /// On the first of its ports that is free. Throws when none is.
    explicit LocalCallbackServer(QString path);

    /// One for each port. The provider must know them all.
    static QList<QUrl> possibleURLs(const QString &path);
    QUrl url() const;

    /// Those of the first request; none when that was no callback, or when none came within five minutes.
    /// Throws UserCancelled after a stop.
    QCoro::Task<Parameters> waitForCallback(std::stop_token stop);

private:
    bool listen(quint16 port);
    void handleRequest(QTcpSocket *socket);

    QString m_path;
    QPromise<Parameters> m_callback;
    QTcpServer m_ipv4;
    QTcpServer m_ipv6;
};
