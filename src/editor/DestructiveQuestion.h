#pragma once

#include "model/connection/Connection.h"

#include <QCoroTask>

class QWidget;

/// Asks before SQL that drops, deletes or truncates, unless the user has turned that off. True when it may run.
///
/// The connection can be replaced while the question is open, so the caller looks at its engine again afterwards.
QCoro::Task<bool> confirmIfDestructive(QWidget *view, QString sql, Connection connection);
