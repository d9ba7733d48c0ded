#include "notebooks/CellCompletions.h"

#include "editor/completion/TypingAssistant.h"
#include "editor/text/QueryTextView.h"
#include "engines/mongo/MongoEngine.h"
#include "notebooks/cells/NotebookQueryCellView.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"

CellCompletions::CellCompletions(NotebookSession session, QObject *parent) : QObject(parent), m_session(session)
{
    connect(&session.manager, &ConnectionManager::currentSchemaChanged, this, &CellCompletions::takeSchema);
    connect(&session.manager, &ConnectionManager::activeSessionChanged, this, [this] { launch(loadCollections()); });
    takeSchema();
}

void CellCompletions::setMongoDatabase(const QString &database)
{
    m_mongoDatabase = database;
    launch(loadCollections());
}

void CellCompletions::supply(NotebookQueryCellView &cell) const
{
    if (const auto sql = m_session.engine<SQLDatabaseEngine>(); sql && cell.type() == CellType::sql) {
        cell.textView().setDialect(sql->databaseType());
        cell.typingAssistant().setSchema(m_names);
    } else if (const auto mongo = m_session.engine<MongoEngine>()) {
        cell.typingAssistant().mongo().capabilities = mongo->capabilities();
        cell.typingAssistant().mongo().availableCollections = m_collections;
    }
}

void CellCompletions::takeSchema()
{
    if (!m_session.engine<SQLDatabaseEngine>() || !m_session.manager.currentSchema())
        return;
    const Connection place = *m_session.manager.activePlace();
    m_names = { *m_session.manager.currentSchema(), place.database, place.type };
    emit changed();
}

QCoro::Task<> CellCompletions::loadCollections()
{
    const auto stop = m_collectionsRequest.begin();
    const auto mongo = m_session.engine<MongoEngine>();
    if (!mongo)
        co_return;
    const QString database = m_mongoDatabase.isEmpty() ? m_session.connection()->database : m_mongoDatabase;
    QList<MongoCollectionEntry> collections;
    try {
        if (!database.isEmpty())
            collections = co_await awaitFor(this, mongo->listCollections(database, stop));
    } catch (const Error &error) {
        if (!error.isCancellation())
            logError("Notebook", "Could not list the collections for completion: " + error.message());
    }
    if (stop.stop_requested())
        co_return;
    m_collections.clear();
    for (const MongoCollectionEntry &collection : collections)
        m_collections.append(collection.name);
    emit changed();
}
