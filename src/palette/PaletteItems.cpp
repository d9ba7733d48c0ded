#include "palette/PaletteItems.h"

#include "editor/text/DocumentText.h"
#include "model/NotificationNames.h"
#include "model/connection/ConnectionDestination.h"
#include "model/sql/PlainReading.h"
#include "model/store/HistoryStore.h"
#include "model/store/SavedQueryStore.h"
#include "model/store/SnippetStore.h"
#include "palette/PaletteCommands.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/text/CountText.h"
#include "platform/UUID.h"

#include <QLocale>
#include <QStringBuilder>

namespace {

using Item = CommandPaletteItem;
using Category = CommandPaletteCategory;

constexpr int historyEntries = 20;

template <typename T> QCoro::Task<QList<T>> orNone(QFuture<QList<T>> reading)
{
    try {
        co_return co_await asTask(reading);
    } catch (const std::exception &error) {
        logError("CommandPalette", errorMessage(error));
        co_return {};
    }
}

QString idOf(const char *kind, std::optional<qint64> id, const QString &name)
{
    return kind + (id ? QString::number(*id) : name);
}

Item itemFor(const TableInfo &table, bool isMongo)
{
    const qsizetype columns = table.columns.size();
    // There may be ten thousand, so each text is made in one piece.
    return { .id = u"table:" % table.id(),
             .title = table.name,
             .subtitle
             = table.schema % u" · " % QString::number(columns) % QLatin1String(columns == 1 ? " col" : " cols"),
             .iconName = table.isView() ? QStringLiteral("eye") : QStringLiteral("tablecells"),
             .category = Category::tables,
             .action = [table, isMongo] {
                 if (isMongo)
                     notifications().post(brindleBrowseCollection, { table.schema, table.name });
                 else
                     notifications().post(brindleBrowseTable, { table });
             } };
}

Item itemFor(const SavedQuery &query)
{
    return { .id = idOf("savedQuery:", query.id, query.name),
             .title = query.name,
             .subtitle = oneLinePreview(query.sql, 80),
             .iconName = "doc.text",
             .category = Category::queries,
             .action = [sql = query.sql] { notifications().post(brindleLoadSavedQuery, { sql }); } };
}

/// An SQL tab can run nothing on MongoDB, so there the text opens in a shell.
void openQuery(const QString &text, bool runs, const std::optional<QString> &mongoDatabase)
{
    if (mongoDatabase)
        notifications().post(brindleOpenMongoQuery, { text, *mongoDatabase });
    else
        notifications().post(brindleRunSQL, { .sql = text, .run = runs });
}

Item itemFor(const Snippet &snippet)
{
    return { .id = idOf("snippet:", snippet.id, snippet.name),
             .title = snippet.name,
             .subtitle = "snippet · " + snippet.keyword,
             .iconName = "chevron.left.forwardslash.chevron.right",
             .category = Category::queries,
             .action = [snippet] { notifications().post(brindleOpenSnippet, snippet); },
             .isOfConnection = false };
}

/// Where the entry ran; nothing when that is the database which is open now.
std::optional<QString> otherOriginOf(const HistoryEntry &entry, const PaletteSources &sources)
{
    const auto isItsOwn = [&](const Connection &connection) { return uuidText(connection.id) == entry.connectionId; };
    if (const auto &active = sources.activeConnection; active && isItsOwn(*active))
        return active->database == entry.databaseName ? std::nullopt : std::optional(entry.databaseName);
    const auto saved = std::ranges::find_if(sources.connections, isItsOwn);
    return saved == sources.connections.end() ? "another connection" : saved->name;
}

QString outcomeOf(const HistoryEntry &entry)
{
    switch (entry.status) {
    case HistoryEntry::Status::success: return entry.rowsAffected < 0 ? "? rows" : counted(entry.rowsAffected, "row");
    case HistoryEntry::Status::error: return "failed";
    case HistoryEntry::Status::cancelled: break;
    }
    return "cancelled";
}

/// Runs only what plainly reads, and on the database that it was meant for; all else opens to be looked at first.
Item itemFor(const HistoryEntry &entry, const PaletteSources &sources, const std::optional<QString> &mongoDatabase)
{
    const std::optional<QString> origin = otherOriginOf(entry, sources);
    const bool runs = !origin && sources.activeConnection && plainlyReads(entry.sql, sources.activeConnection->type);
    const QString title = oneLinePreview(entry.sql, 120);
    const QDateTime time = toDateTime(entry.executedAt);
    const QLocale locale;
    // The locale's short time has no seconds, and its long one has the time zone.
    const QString timeFormat = locale.timeFormat(QLocale::LongFormat).remove('t').trimmed();
    return { .id = idOf("history:", entry.id, title),
             .title = title,
             .subtitle = locale.toString(time, locale.dateFormat(QLocale::ShortFormat) + ", " + timeFormat) + " · "
                 + outcomeOf(entry) + (origin ? " · from " + *origin : QString()),
             .iconName = "clock",
             .category = Category::history,
             .action = [sql = entry.sql, runs, mongoDatabase] { openQuery(sql, runs, mongoDatabase); } };
}

Item itemFor(const Connection &connection, const PaletteSources &sources)
{
    const bool isActive = sources.activeConnection && sources.activeConnection->id == connection.id;
    const QString place = connection.type == DatabaseType::sqlite
        ? addressOf(connection)
        : connection.host + ':' + QString::number(connection.port);
    return { .id = "connection:" + uuidText(connection.id),
             .title = connection.name,
             .subtitle = displayName(connection.type) + " · " + (isActive ? "connected" : place),
             .iconName = "bolt.fill",
             .category = Category::actions,
             .action = std::bind_front(sources.connectTo, connection),
             .isOfConnection = false };
}

}

QCoro::Task<QList<Item>> loadPaletteItems(PaletteSources sources)
{
    const QList<Item> commands = answeredCommandItems();
    const std::optional<Connection> &active = sources.activeConnection;
    const bool isMongo = active && active->type == DatabaseType::mongodb;
    const auto mongoDatabase = isMongo ? std::optional(active->database) : std::nullopt;

    // The stores read while the tables are listed.
    auto savedQueries = SavedQueryStore::shared().fetchForConnection(
        active ? uuidText(active->id) : QString(), active ? std::optional(active->type) : std::nullopt);
    auto snippets = SnippetStore::shared().fetchAll();
    auto history = HistoryStore::shared().recent(historyEntries);

    constexpr int roomForTheRest = 500;
    QList<Item> items;
    items.reserve(sources.tables.size() + roomForTheRest);
    for (const TableInfo &table : std::as_const(sources.tables))
        items << itemFor(table, isMongo);
    for (const SavedQuery &query : co_await orNone(savedQueries))
        items << itemFor(query);
    for (const Snippet &snippet : co_await orNone(snippets)) {
        if (!isMongo) // where no SQL can run
            items << itemFor(snippet);
    }
    for (const HistoryEntry &entry : co_await orNone(history))
        items << itemFor(entry, sources, mongoDatabase);
    for (const Connection &connection : std::as_const(sources.connections))
        items << itemFor(connection, sources);
    items << commands;
    co_return items;
}
