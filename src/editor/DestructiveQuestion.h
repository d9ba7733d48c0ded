#pragma once

#include "engines/mongo/shell/MongoRequest.h"
#include "model/connection/Connection.h"
#include "platform/waiting/StillSo.h"

#include <QCoroTask>

class QWidget;

// Each gives true when the text may run, which the question quotes.

/// Asks before SQL that drops, deletes or truncates, unless the user has turned that off.
QCoro::Task<bool> confirmIfDestructive(QWidget *view, QString sql, Connection connection, StillSo isStillSo);
QCoro::Task<bool> confirmIfDestructive(QWidget *view, MongoRequest request, QString text, Connection connection,
                                       StillSo isStillSo);
/// Before a statement is analysed that would change something: few expect that a plan does so.
QCoro::Task<bool> confirmAnalysis(QWidget *view, QString statement, Connection connection, StillSo isStillSo);
