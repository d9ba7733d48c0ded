#pragma once

#include "model/sqlite/SQLiteConnection.h"

class DatabaseEngine;

/// Notices when a file was overwritten, replaced, moved or deleted under its open connection.
///
/// In WAL mode SQLite does not: while nobody writes to the log, it trusts its cache and the log. After
/// `cp new.db app.db` it would go on showing the old rows, and write their pages over the new ones.
class SQLiteFileWatch {
public:
    /// Before a new connection reads anything: lets older ones notice first that they have lost the file. Throws
    /// DatabaseError when a lost file's log still lies beside the new one.
    static void prepareToRead(const SQLiteConnection &connection);

    /// For the connection of an engine, which closes it as soon as a check finds the file lost.
    SQLiteFileWatch(SQLiteConnection &connection, std::weak_ptr<DatabaseEngine> engine);
    /// To be destroyed before the connection, which then does no harm to a file that is not its own.
    ~SQLiteFileWatch();

    /// To be asked before each use of the connection. Once true, it stays so.
    bool hasLostFile();
    /// To be told after each use.
    void noteOwnChanges();
    /// To be told before the connection itself changes the journal mode, which writes to the file past the log.
    void expectNewMode();
    /// Copies into the file what other programs have left in its log, once they pause. The last of them to quit would
    /// have done so, were we not connected.
    void copyPausedLog();

private:
    struct Sighting;

    void giveUpFile();
    void forgetWhatWasRead();

    SQLiteConnection &m_connection;
    const std::shared_ptr<Sighting> m_seen;
    int m_generation = 0;
    /// In seconds and nanoseconds.
    std::pair<qint64, qint64> m_lastWrite;
    quint32 m_framesAtLastCall = 0;
};
