#pragma once

#include "platform/Error.h"

/// Exactly the code that a check of a Prisma project would run. The paths have their links resolved.
struct ResolvedPrismaCLI {
    QString projectRoot;
    QString nodePath;
    QString entryPoint;
    QString version;
    /// Changes with any of the above, and with the content of either file.
    QString fingerprint;
};

class PrismaCLIResolutionError final : public Error {
public:
    using Error::Error;
};

namespace PrismaCLIResolver {

/// Finds the project's own Prisma, and runs nothing. It hashes all of Node.js: not for the main thread.
ResolvedPrismaCLI resolve(const QString &projectRoot, const QString &nodePath);

}
