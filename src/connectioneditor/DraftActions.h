#pragma once

#include "connectioneditor/ConnectionDraft.h"

#include <stop_token>

class ConnectionManager;

// What the editor's buttons do with a draft that has no problems. Each cleans up after itself, whether or not the
// editor is still there.

/// Opens a session with what the draft says and closes it again; saves nothing and creates no file. Throws the reason.
QCoro::Task<> testDraft(ConnectionManager *manager, ConnectionDraft draft, std::stop_token stop);

/// Stores `secrets`, then the record, and gives that. After a KeychainError the record is as it was.
QCoro::Task<Connection> saveDraft(ConnectionManager *manager, ConnectionDraft draft, ConnectionSecrets secrets,
                                  std::stop_token stop);

/// Connects to what the draft says, and saves it as `saveDraft` does once the session is open: a connection that cannot
/// be opened changes none that is saved.
QCoro::Task<> connectDraft(ConnectionManager *manager, ConnectionDraft draft, ConnectionSecrets secretsToStore,
                           std::stop_token stop, bool isChosen);

/// The error's own text, and the SSH server if it is the database behind that which failed.
QString failureText(const std::exception &error, const ConnectionDraft &draft);
