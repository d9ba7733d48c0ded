#pragma once

#include "connectioneditor/ConnectionDraft.h"

#include <QMap>

/// The fields that something is said about, from the top of the form.
enum class DraftField {
    url,
    file,
    sqliteKey,
    host,
    port,
    database,
    sslMode,
    sshTunnel,
    sshAlias,
    sshHost,
    sshPort,
    sshUser,
    sshKeyPath,
    mongoHosts,
    mongoURI,
};

using FieldMessages = QMap<DraftField, QString>;

/// What keeps the draft from being tested or saved.
FieldMessages problemsOf(const ConnectionDraft &draft);

/// What is good to know and keeps from nothing.
FieldMessages notesOn(const ConnectionDraft &draft);
