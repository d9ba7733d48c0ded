#include "sidebar/SidebarViewController.h"

#include "connections/ConnectionManager.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/UUID.h"
#include "sidebar/outline/SchemaItemActions.h"
#include "sidebar/outline/SidebarOutline.h"
#include "sidebar/outline/SidebarTrees.h"
#include "ui/Labels.h"
#include "ui/controls/SearchField.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

/// The sidebar can do without what it cannot list.
void logUnlisted(const char *what, const Error &error)
{
    if (!error.isCancellation())
        logError("Sidebar", QString("Could not list the %1: %2").arg(what, error.message()));
}

const QString notConnectedText = "Connect to a database to see its tables here.";
const QString noDatabaseText = "This connection names no database. Edit it and name one to see its tables here.";

QLabel *makeNote()
{
    auto *note = new Label("", Font::body(), Color::tertiaryLabel);
    note->setWordWrap(true);
    note->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    note->setContentsMargins(16, 24, 24, 16);
    return note;
}

}

SidebarViewController::SidebarViewController(ConnectionManager &manager, QWidget *parent)
    : QWidget(parent),
      m_manager(manager),
      m_filterField(new SearchField("Filter schema…")),
      m_outline(new SidebarOutline),
      m_note(makeNote())
{
    m_filterField->setObjectName("schemaFilter");
    m_filterField->setAccessibleName("Filter active database schema");
    m_filterField->installEventFilter(this);
    m_outline->setObjectName("schemaTree");
    m_outline->setAccessibleName("Schema");

    auto *filterRow = new QHBoxLayout;
    filterRow->setContentsMargins(0, 0, Metric::gap, 0);
    filterRow->addWidget(m_filterField);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(Metric::gap, 4, 0, 0);
    layout->setSpacing(4);
    layout->addLayout(filterRow);
    layout->addWidget(m_note);
    layout->addWidget(m_outline, 1);
    reset({});

    connect(m_filterField, &QLineEdit::textChanged, m_outline, &SidebarOutline::setFilter);
    connectItemActions();
    notifications().observe(brindleConnected, this, [this](const ConnectedInfo &info) { handleConnected(info); });
    connect(&manager, &ConnectionManager::schemaRefreshed, this, [this] {
        const SchemaInfo &schema = *m_manager.currentSchema();
        if (m_manager.activeEngineAs<DocumentDatabaseEngine>())
            m_outline->setSchemaTree(makeSchemaTree(schema.schemas, DatabaseType::mongodb));
        launch(loadRoutines(schema));
    });
    notifications().observe(brindleDisconnected, this, [this] { reset({}); });
    notifications().observe(brindleSavedQueriesChanged, this, [this] { launch(loadSavedQueries()); });
}

void SidebarViewController::focusSchemaTree() { m_outline->setFocus(); }

void SidebarViewController::setSection(const SidebarSection &section) { m_outline->setSection(section); }

void SidebarViewController::connectItemActions()
{
    auto *actions = new SchemaItemActions(m_manager, this);
    connect(m_outline, &SidebarOutline::previewRequested, actions, &SchemaItemActions::preview);
    connect(m_outline, &SidebarOutline::openRequested, actions, &SchemaItemActions::open);
    connect(m_outline, &SidebarOutline::menuRequested, this, [this, actions](const SidebarNode &node, QPoint place) {
        auto menu = std::make_unique<QMenu>(this);
        if (node.item() && node.item()->fillMenu)
            node.item()->fillMenu(*menu);
        actions->fillMenu(*menu, node);
        if (menu->isEmpty())
            return;
        menu->setAttribute(Qt::WA_DeleteOnClose);
        // Its items name a table of this database, and must not reach another.
        connect(&m_manager, &ConnectionManager::activeSessionChanged, menu.get(), &QMenu::close);
        menu.release()->popup(place);
    });
}

bool SidebarViewController::eventFilter(QObject *, QEvent *event)
{
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->key() : 0;
    if (key == Qt::Key_Down)
        m_outline->enterFromAbove();
    else if (key == Qt::Key_Escape && !m_filterField->text().isEmpty())
        m_filterField->clear();
    else
        return false;
    return true;
}

void SidebarViewController::reset(std::optional<Connection> connection)
{
    if (!connection || !m_activeConnection || connection->id != m_activeConnection->id)
        m_filterField->clear();
    m_activeConnection = std::move(connection);
    m_routinesRequest.stop();
    m_savedQueriesRequest.stop();
    m_outline->clear();
    m_filterField->setVisible(m_activeConnection.has_value());
    // A MySQL server is connected to without one as well.
    const bool namesNoDatabase = m_activeConnection && m_activeConnection->type == DatabaseType::mysql
        && m_activeConnection->database.isEmpty();
    m_note->setText(namesNoDatabase ? noDatabaseText : notConnectedText);
    m_note->setVisible(!m_activeConnection || namesNoDatabase);
}

void SidebarViewController::handleConnected(const ConnectedInfo &info)
{
    reset(info.connection);
    m_outline->setSchemaTree(makeSchemaTree(info.schema.schemas, info.connection.type));
    launch(loadSavedQueries());
    if (info.connection.type == DatabaseType::sqlite)
        return;
    // Behind the rows that the tab in front is about to ask for.
    const auto load = [this, engine = m_manager.activeEngine(), schema = info.schema] {
        if (engine == m_manager.activeEngine())
            launch(loadRoutines(schema));
    };
    QMetaObject::invokeMethod(this, load, Qt::QueuedConnection);
}

QCoro::Task<> SidebarViewController::loadRoutines(SchemaInfo schema)
{
    const auto engine = m_manager.activeEngineAs<SQLDatabaseEngine>();
    if (!engine)
        co_return;
    const auto stop = m_routinesRequest.begin();
    try {
        schema = co_await awaitFor(this, engine->fetchRoutines(schema, stop));
    } catch (const Error &error) {
        logUnlisted("functions and procedures", error);
    }
    if (stop.stop_requested() || m_manager.activeEngine() != engine)
        co_return;
    m_outline->setSchemaTree(makeSchemaTree(schema.schemas, engine->databaseType()));
    m_manager.setCurrentSchema(std::move(schema));
}

QCoro::Task<> SidebarViewController::loadSavedQueries()
{
    if (!m_activeConnection)
        co_return;
    const auto stop = m_savedQueriesRequest.begin();
    QList<SavedQuery> queries;
    try {
        queries = co_await awaitFor(
            this,
            SavedQueryStore::shared().fetchForConnection(uuidText(m_activeConnection->id), m_activeConnection->type));
    } catch (const Error &error) {
        logUnlisted("saved queries", error);
    }
    if (!stop.stop_requested())
        m_outline->setSavedQueries(makeSavedQueryTree(queries));
}
