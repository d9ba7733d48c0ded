#pragma once

#include <QCoroTask>

class ConnectionManager;
class QWidget;

/// To be asked before the active session is ended or replaced, which rolls back a transaction that the user has left
/// open. Without one the answer is yes at once.
QCoro::Task<bool> confirmLeavingSession(const ConnectionManager *manager, QWidget *view);
