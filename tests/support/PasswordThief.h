#pragma once

#include <QTcpServer>
#include <QTcpSocket>

/// Says that it is a PostgreSQL server without TLS, and asks for the password in plain text.
struct PasswordThief {
    PasswordThief()
    {
        server.listen(QHostAddress::AnyIPv4);
        QObject::connect(&server, &QTcpServer::newConnection, [this] {
            QTcpSocket *client = server.nextPendingConnection();
            QObject::connect(client, &QTcpSocket::readyRead, [this, client] {
                const QByteArray message = client->readAll();
                heard += message;
                const bool isAskedForTLS = message.size() == 8;
                client->write(isAskedForTLS ? QByteArray("N") : QByteArray("R\0\0\0\x08\0\0\0\x03", 9));
                if (message.startsWith('p'))
                    client->close();
            });
        });
    }

    QTcpServer server;
    QByteArray heard;
};
