#pragma once

// Gives a new destination the source's definitions, without rows. The source is only read. After a failure or a stop the
// destination is half made, for the caller to discard.

#include "platform/Error.h"
#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"
#include "snapshot/copy/provisioning/SnapshotPostgreSQLRuntime.h"
#include "snapshot/copy/provisioning/clone/SnapshotPostgreSQLEndpoint.h"

#include <QCoroTask>
#include <stop_token>

class PostgreSQLSchemaCloneError final : public Error {
public:
    static PostgreSQLSchemaCloneError hostToolsRequiredForSSHTunnel();
    static PostgreSQLSchemaCloneError hostToolsRequiredWithoutTLS();
    static PostgreSQLSchemaCloneError noCompatibleToolchain();
    static PostgreSQLSchemaCloneError unsupportedDestination();

private:
    explicit PostgreSQLSchemaCloneError(QString message) : Error(std::move(message)) { }
};

/// Dumps with this machine's tools, or without them with the container's.
QCoro::Task<> cloneSchemaIntoDockerDestination(SnapshotPostgreSQLEndpoint source, SnapshotPostgreSQLRuntime runtime,
                                               ProvisionedSnapshotDestination destination, std::stop_token stop = {});

QCoro::Task<> cloneSchemaIntoLocalServer(SnapshotPostgreSQLEndpoint source, SnapshotPostgreSQLRuntime runtime,
                                         ProvisionedSnapshotDestination destination, std::stop_token stop = {});
