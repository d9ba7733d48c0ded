#pragma once

#include "drift/check/ORMSchemaParser.h"

struct DrizzleKitExport {
    QString sql;
    /// drizzle-kit's; "unknown" when it does not tell.
    QString version;
    QString schemaPath;
};

class DrizzleKitExportError final : public Error {
public:
    using Error::Error;
};

namespace DrizzleKitExporter {

/// Has the project's own drizzle-kit, never a global one, print the schema as PostgreSQL DDL. That runs the project's
/// code, so it gets no variable that looks like a credential. `casing` is how columns without a name of their own are
/// named after their keys; empty for just so. Also throws CLIProviderError.
QCoro::Task<DrizzleKitExport> exportSQL(QString schemaPath, ORMProject project, QString casing = {},
                                        std::stop_token stop = {});

}
