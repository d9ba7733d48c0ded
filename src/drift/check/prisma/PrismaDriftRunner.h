#pragma once

#include "drift/check/DriftResult.h"
#include "drift/check/prisma/PrismaCLIResolver.h"
#include "wire/ConnectRecords.h"

#include <QCoroTask>
#include <stop_token>

class PrismaDriftError final : public Error {
public:
    using Error::Error;
};

namespace PrismaDriftRunner {

/// Has the project's own Prisma compare its schema with the database, which it only reads. The database's URL reaches
/// it through the environment alone. Throws PrismaDriftError or CLIProviderError.
QCoro::Task<PrismaDriftReport> run(PrismaProjectContext context, ResolvedPrismaCLI cli, std::stop_token stop = {});

}
