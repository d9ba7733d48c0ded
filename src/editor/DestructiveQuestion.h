#pragma once

#include "engines/mongo/shell/MongoRequest.h"
#include "model/connection/Connection.h"

#include <QCoroTask>

class QWidget;

// Each gives true when the SQL may run. The connection can be replaced while the question is open, so the caller looks
// at its engine again afterwards.

/// Asks before SQL that drops, deletes or truncates, unless the user has turned that off.
QCoro::Task<bool> confirmIfDestructive(QWidget *view, QString sql, Connection connection);
QCoro::Task<bool> confirmIfDestructive(QWidget *view, MongoRequest request, Connection connection);
/// Before a statement is analysed that would change something: few expect that a plan does so.
QCoro::Task<bool> confirmAnalysis(QWidget *view, QString statement, Connection connection);
