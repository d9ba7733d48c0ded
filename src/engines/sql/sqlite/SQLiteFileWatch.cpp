#include "engines/sql/sqlite/SQLiteFileWatch.h"

#include "model/engine/DatabaseEngine.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QFileInfo>
#include <QtEndian>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <thread>

using namespace std::chrono_literals;

namespace {

/// Shows any writing to a file, but for a mapped one.
struct Stamp {
    ino_t file = 0;
    qint64 size = 0;
    std::pair<qint64, qint64> modified;

    bool operator==(const Stamp &) const = default;
};

/// Never opens the file: closing it again would drop the locks that this process holds on it.
Stamp stampOf(const char *path)
{
    struct stat status {};
    if (stat(path, &status) != 0)
        return {};
    return { status.st_ino, status.st_size, { status.st_mtim.tv_sec, status.st_mtim.tv_nsec } };
}

/// What the log's index says, which all connections to the file share. The layout is part of SQLite's file format.
struct LogState {
    struct Checkpoints {
        quint32 salts[2]; // new with each round of the log
        quint32 copied;   // frames that are in the file
        quint32 attempted;

        bool operator==(const Checkpoints &) const = default;
    };

    quint32 pageSize;
    quint32 frames;
    quint32 pages; // of the whole database; 0 before the first change
    Checkpoints checkpoints;

    bool operator==(const LogState &) const = default;
};

constexpr int indexSize = 32768;
constexpr int logHeaderSize = 32, frameHeaderSize = 24;
enum Lock { checkpointing = 1, recovering = 2 };

sqlite3_file *fileOf(const SQLiteConnection &connection)
{
    sqlite3_file *file = nullptr;
    sqlite3_file_control(connection.handle(), "main", SQLITE_FCNTL_FILE_POINTER, &file);
    return file && file->pMethods ? file : nullptr;
}

/// Holds one of the locks by which SQLite's connections agree on the log, unless another has it.
class LogLock {
public:
    LogLock(sqlite3_file *file, Lock lock, int kind) : m_file(file), m_lock(lock), m_kind(kind)
    {
        m_result = file->pMethods->xShmLock(file, lock, 1, SQLITE_SHM_LOCK | kind);
    }
    ~LogLock()
    {
        if (isHeld())
            m_file->pMethods->xShmLock(m_file, m_lock, 1, SQLITE_SHM_UNLOCK | m_kind);
    }
    Q_DISABLE_COPY_MOVE(LogLock)

    bool isHeld() const { return m_result == SQLITE_OK; }

private:
    sqlite3_file *m_file;
    Lock m_lock;
    int m_kind, m_result;
};

const char *pathOf(const SQLiteConnection &connection) { return sqlite3_db_filename(connection.handle(), "main"); }

Stamp stampOfIndex(const char *path) { return stampOf((path + std::string("-shm")).c_str()); }

/// Null outside WAL mode.
volatile quint32 *indexOf(sqlite3_file *file)
{
    // Mapping would create an index where there is none. Only the lock fails then.
    if (!file || !LogLock(file, recovering, SQLITE_SHM_SHARED).isHeld())
        return nullptr;
    volatile void *index = nullptr;
    file->pMethods->xShmMap(file, 0, indexSize, false, &index);
    return static_cast<volatile quint32 *>(index);
}

LogState read(const volatile quint32 *index)
{
    const quint32 pageSize = reinterpret_cast<const volatile quint16 *>(index)[7];
    return { pageSize == 1 ? 65536 : pageSize, index[4], index[5], { { index[8], index[9] }, index[24], index[32] } };
}

/// Less where the log ends. SQLite locks nothing in it, so it may be opened.
QByteArray readLog(const char *path, qint64 offset, qint64 size)
{
    QFile log(QFile::decodeName(path));
    return log.open(QFile::ReadOnly) && log.seek(offset) ? log.read(size) : QByteArray();
}

/// Whether a log that was copied as a whole has left its size and its last page in this file. When only a part has been
/// copied, the last page of that part may not have been: SQLite skips those that follow again.
bool isFileOf(const LogState &log, const char *path, sqlite3_file *file)
{
    const quint32 copied = log.checkpoints.copied;
    if (copied != log.frames)
        return true;
    if (stampOf(path).size < log.pages * qint64(log.pageSize))
        return false;
    if (copied == 0)
        return true;
    const qint64 frameSize = frameHeaderSize + log.pageSize;
    const QByteArray frame = readLog(sqlite3_filename_wal(path), logHeaderSize + (copied - 1) * frameSize, frameSize);
    const qint64 number = frame.size() == frameSize ? qFromBigEndian<quint32>(frame.constData()) : 0;
    if (number == 0)
        return true;
    QByteArray page(log.pageSize, 0);
    const int code = file->pMethods->xRead(file, page.data(), int(page.size()), (number - 1) * page.size());
    return (code != SQLITE_OK && code != SQLITE_IOERR_SHORT_READ) || frame.endsWith(page);
}

}

/// What this program's connections to one file have last seen of it.
struct SQLiteFileWatch::Sighting {
    struct Look {
        LogState::Checkpoints checkpoints;
        Stamp file, logFile;
        ino_t indexFile;
    };

    std::mutex mutex;
    /// In WAL mode.
    std::optional<Look> last;
    /// Counts the files that were lost here.
    int generation = 0;
    /// The beginning of a lost file's log that could not be emptied.
    QByteArray staleLog;
    std::map<const SQLiteFileWatch *, std::weak_ptr<DatabaseEngine>> engines;

    /// Whether connections to a lost file are still open. A new one, which has read nothing yet, would share their index
    /// of the log.
    bool isHeldByLost(const SQLiteConnection &connection)
    {
        const auto hasLostFile = [this](const auto &entry) { return entry.first->m_generation != generation; };
        if (std::ranges::any_of(engines, hasLostFile))
            return true;
        const Stamp now = stampOf(pathOf(connection));
        if (!last || now == last->file)
            return false;
        if (now.file != last->file.file)
            return true;
        // This program has the index already, so mapping creates none.
        sqlite3_file *file = fileOf(connection);
        volatile void *index = nullptr;
        file->pMethods->xShmMap(file, 0, indexSize, false, &index);
        const auto unmap = qScopeGuard([file] { file->pMethods->xShmUnmap(file, false); });
        return isAnotherFile(connection);
    }
    bool isAnotherFile(const SQLiteConnection &connection);

    static std::shared_ptr<Sighting> of(const SQLiteConnection &connection)
    {
        static std::mutex mutex;
        static std::map<QByteArray, std::shared_ptr<Sighting>> sightings;
        const std::lock_guard lock(mutex);
        auto &sighting = sightings[pathOf(connection)];
        if (!sighting)
            sighting = std::make_shared<Sighting>();
        return sighting;
    }
};

void SQLiteFileWatch::prepareToRead(const SQLiteConnection &connection)
{
    const auto seen = Sighting::of(connection);
    std::unique_lock lock(seen->mutex);
    bool haveBeenAsked = false;
    for (const QDeadlineTimer limit(3s); seen->isHeldByLost(connection);) {
        if (limit.hasExpired())
            throw DatabaseError::connectionFailed(
                "The file was replaced while a query still reads the old one. Stop that query and connect again.");
        if (!std::exchange(haveBeenAsked, true)) {
            for (const auto &[watch, engine] : seen->engines) {
                if (const auto alive = engine.lock())
                    alive->checkConnection();
            }
        }
        lock.unlock();
        std::this_thread::sleep_for(5ms);
        lock.lock();
    }

    if (seen->staleLog.isEmpty())
        return;
    const char *log = sqlite3_filename_wal(pathOf(connection));
    if (readLog(log, 0, logHeaderSize) == seen->staleLog) {
        // A program that is closed may still copy the log, so the new file is needed once more.
        throw DatabaseError::connectionFailed(
            QString(
                "The file was replaced while %1 still held changes to the old one, and SQLite would mix them. Close "
                "the programs that use the file, move that log away and put the new file there again.")
                .arg(QFileInfo(QFile::decodeName(log)).fileName()));
    }
    seen->staleLog.clear();
}

SQLiteFileWatch::SQLiteFileWatch(SQLiteConnection &connection, std::weak_ptr<DatabaseEngine> engine)
    : m_connection(connection),
      m_seen(Sighting::of(connection))
{
    {
        const std::lock_guard lock(m_seen->mutex);
        m_seen->engines.emplace(this, std::move(engine));
        m_generation = m_seen->generation;
    }
    noteOwnChanges();
}

SQLiteFileWatch::~SQLiteFileWatch()
{
    hasLostFile();
    const std::lock_guard lock(m_seen->mutex);
    m_seen->engines.erase(this);
    if (m_seen->engines.empty())
        m_seen->last.reset();
}

bool SQLiteFileWatch::hasLostFile()
{
    const std::lock_guard lock(m_seen->mutex);
    if (m_generation == m_seen->generation && m_seen->isAnotherFile(m_connection))
        giveUpFile();
    const bool hasLost = m_generation != m_seen->generation;
    const auto lastWrite = stampOf(pathOf(m_connection)).modified;
    if (hasLost)
        sqlite3_db_config(m_connection.handle(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
    else if (lastWrite != m_lastWrite)
        forgetWhatWasRead();
    m_lastWrite = lastWrite;
    return hasLost;
}

void SQLiteFileWatch::noteOwnChanges()
{
    m_lastWrite = stampOf(pathOf(m_connection)).modified;
    hasLostFile();
}

void SQLiteFileWatch::expectNewMode()
{
    const std::lock_guard lock(m_seen->mutex);
    m_seen->last.reset();
}

void SQLiteFileWatch::copyPausedLog()
{
    const auto *index = indexOf(fileOf(m_connection));
    const LogState log = index ? read(index) : LogState {};
    const bool hasPaused = std::exchange(m_framesAtLastCall, log.frames) == log.frames;
    if (hasPaused && log.checkpoints.copied < log.frames)
        sqlite3_wal_checkpoint_v2(m_connection.handle(), "main", SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
}

bool SQLiteFileWatch::Sighting::isAnotherFile(const SQLiteConnection &connection)
{
    int hasMoved = 0;
    sqlite3_file_control(connection.handle(), "main", SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    if (hasMoved)
        return true;

    sqlite3_file *file = fileOf(connection);
    const volatile quint32 *index = indexOf(file);
    if (!index) {
        last.reset();
        return false;
    }
    const char *path = pathOf(connection);
    const Stamp indexFile = stampOfIndex(path);
    if (indexFile.size < indexSize) // reading it would crash
        return true;
    LogState log = read(index);
    if (!isFileOf(log, path, file) && read(index) == log)
        return true;

    const auto look = [&] {
        log = read(index);
        return Look { log.checkpoints, stampOf(path), stampOf(sqlite3_filename_wal(path)), indexFile.file };
    };
    Look now = look();
    if (last && (now.logFile.file != last->logFile.file || now.indexFile != last->indexFile))
        return true;
    if (last && now.file != last->file) {
        const LogLock betweenCheckpoints(file, checkpointing, SQLITE_SHM_EXCLUSIVE);
        if (!betweenCheckpoints.isHeld())
            return false;
        now = look();
        // Only checkpoints write to the file, and they leave their mark in the index.
        const auto &[salts, copied, attempted] = now.checkpoints;
        const bool isNewRound = copied == 0 && attempted == 0 && (log.frames > 0 || now.logFile.size == 0);
        if (now.checkpoints == last->checkpoints || (isNewRound && now.file.modified > now.logFile.modified))
            return true;
    }
    last = now;
    return false;
}

/// SQLite takes its cache for true while the file's counts of changes, to the rows and to the schema, are the same. In a
/// file that was changed or made anew elsewhere they may be the same by chance.
void SQLiteFileWatch::forgetWhatWasRead()
{
    sqlite3_db_release_memory(m_connection.handle());
    sqlite3_exec(m_connection.handle(), "PRAGMA writable_schema = RESET", nullptr, nullptr, nullptr);
}

/// The old file's log must neither be copied into the new file nor be read with it.
void SQLiteFileWatch::giveUpFile()
{
    ++m_seen->generation;
    const auto last = std::exchange(m_seen->last, std::nullopt);
    const char *path = pathOf(m_connection), *logPath = sqlite3_filename_wal(path);
    const auto *index = indexOf(fileOf(m_connection));
    if (!index || stampOfIndex(path).size < indexSize)
        return;

    const LogState log = read(index);
    const QByteArray beginning = readLog(logPath, 0, logHeaderSize);
    const auto &salts = log.checkpoints.salts;
    const bool isOldLog = (last && stampOf(logPath) == last->logFile)
        || (beginning.size() == logHeaderSize && memcmp(beginning.constData() + 16, salts, sizeof salts) == 0);
    if (!isOldLog) // it came with the new file
        return;
    const bool isCopied = log.checkpoints.copied == log.frames;
    if (!isCopied
        || sqlite3_wal_checkpoint_v2(m_connection.handle(), "main", SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr))
        m_seen->staleLog = beginning;
}
