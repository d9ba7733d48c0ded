#pragma once

#include "model/engine/EngineQueue.h"

/// An engine without a server, for what happens around its jobs.
class IdleEngine final : public DatabaseEngine {
public:
    DatabaseType databaseType() const override { return DatabaseType::sqlite; }
    QFuture<void> connect(std::stop_token) override { return {}; }
    QFuture<void> disconnect() override { return {}; }
    QFuture<void> checkConnection() override { return {}; }
    QFuture<SchemaInfo> fetchSchema(std::stop_token) override { return {}; }

    EngineQueue queue { *this, "test" };
};
