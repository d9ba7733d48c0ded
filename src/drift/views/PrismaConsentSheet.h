#pragma once

#include "drift/check/prisma/PrismaCLIResolver.h"
#include "platform/Asker.h"

#include <QCoroTask>

class QWidget;

/// Shows which code a check would run, and asks whether it may. A stop closes the question with a no.
QCoro::Task<bool> askForPrismaConsent(QWidget *window, ResolvedPrismaCLI cli, std::stop_token stop, Asker asker);
