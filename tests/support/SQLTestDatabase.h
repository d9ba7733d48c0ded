#pragma once

#include "model/engine/DatabaseEngine.h"
#include "support/TestDatabase.h"
#include "support/Testing.h"

/// A new database of any of the three SQL kinds, with an engine that is connected to it. For SQLite it is the file
/// `connection.filePath`.
struct SQLTestDatabase : TestDatabase {
    /// `setUp` is SQL, one statement or several, that is run in the new database.
    explicit SQLTestDatabase(DatabaseType type, const QString &setUp = {});

    // These replace the engine.
    /// Through a relay that listens on this port.
    void reconnectThrough(quint16 port);
    void reconnectReadOnly();
    /// Runs SQL on a connection of its own, past the engine, and gives the first cell of the last result.
    QString query(const QString &sql) const;
    /// The schema in which its tables lie.
    QString schema() const;

    std::shared_ptr<SQLDatabaseEngine> engine;
};

/// For tests that every SQL engine must pass:
///
///     using Saving = testing::TestWithParam<DatabaseType>;
///     INSTANTIATE_FOR_SQL_ENGINES(Saving);
///     TEST_P(Saving, ChangesOneRow) { SQLTestDatabase database(GetParam(), "CREATE TABLE …"); … }
#define INSTANTIATE_FOR_SQL_ENGINES(Suite)                                                                             \
    INSTANTIATE_TEST_SUITE_P(, Suite,                                                                                  \
                             testing::Values(DatabaseType::postgresql, DatabaseType::mysql, DatabaseType::sqlite),     \
                             [](const auto &each) { return displayName(each.param).toStdString(); })
