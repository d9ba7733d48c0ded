#pragma once

#include "platform/files/FileDescriptor.h"

#include <QLocalServer>

/// Lets only one program at a time work on a folder of data; two would overwrite each other's tabs and connections.
class SingleInstance final : public QObject {
    Q_OBJECT
public:
    enum class Role {
        first,
        /// The running program has been asked to show its window.
        handedOver,
        /// Another program holds the folder and does not answer.
        lockedOut,
    };

    explicit SingleInstance(QString folder) : m_folder(std::move(folder)) { }

    /// The folder stays claimed for as long as this object lives.
    Role claim();
    /// From now on another start waits for this program to end, and then takes its place.
    void stopAnswering() { m_server.close(); }

signals:
    void startedAgain();

private:
    QString socketName() const;
    bool tryLock();
    void listen();
    bool callRunningProgram() const;

    QString m_folder;
    FileDescriptor m_lock;
    QLocalServer m_server;
};
