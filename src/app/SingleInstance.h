#pragma once

#include "platform/files/FileDescriptor.h"

#include <QLocalServer>

/// Lets only one program at a time work on a folder of data; two would overwrite each other's tabs and connections.
class SingleInstance final : public QObject {
    Q_OBJECT
public:
    enum class Role {
        first,
        /// The running program has been told what this start was told.
        handedOver,
        /// Another program holds the folder and does not answer.
        lockedOut,
    };

    /// `arguments` are those with which this program was started.
    explicit SingleInstance(QString folder, QStringList arguments = {})
        : m_folder(std::move(folder)),
          m_arguments(std::move(arguments))
    {
    }

    /// The folder stays claimed for as long as this object lives.
    Role claim();
    /// From now on another start waits for this program to end, and then takes its place.
    void stopAnswering() { m_server.close(); }

signals:
    void startedAgain(const QStringList &arguments);

private:
    QString socketName() const;
    bool tryLock();
    void listen();
    void hear(QLocalSocket *caller);
    bool callRunningProgram() const;

    QString m_folder;
    QStringList m_arguments;
    FileDescriptor m_lock;
    QLocalServer m_server;
};
