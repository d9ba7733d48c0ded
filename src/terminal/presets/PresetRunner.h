#pragma once

#include "terminal/presets/CliPreset.h"

#include <QCoroTask>
#include <QObject>
#include <QSet>
#include <chrono>
#include <map>
#include <stop_token>

/// Does what must be done before a preset's command is typed, and removes the credentials files afterwards.
class PresetRunner final : public QObject {
public:
    /// A client has read its file long before `fileLifetime` is over.
    explicit PresetRunner(std::chrono::milliseconds fileLifetime) : m_fileLifetime(fileLifetime) { }

    /// Gives the line to type into the session. Throws Error where the client's login could not be put in place: without
    /// it, the client would follow the user's start files and own settings to another server.
    QCoro::Task<QString> prepare(CliPreset preset, TerminalLogin login, QProcessEnvironment terminal, QUuid sessionID);

    /// Stops what is being prepared for the session, ends its clients in a container and removes its files now.
    /// Those on this machine are gone when the call returns.
    QCoro::Task<> cleanUp(QUuid sessionID);

private:
    struct Session {
        std::stop_source stop;
        QList<CredentialsFile> files;
        /// The words for `docker` that end its clients in a container.
        QSet<QStringList> hangUps;
    };

    QCoro::Task<> expire(QUuid sessionID, CredentialsFile file);

    const std::chrono::milliseconds m_fileLifetime;
    std::map<QUuid, Session> m_sessions;
};
