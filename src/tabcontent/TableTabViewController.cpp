#include "tabcontent/TableTabViewController.h"

#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "model/connection/ConnectionDestination.h"
#include "platform/text/CountText.h"
#include "platform/waiting/Await.h"
#include "tablemode/TableModeViewController.h"
#include "ui/Labels.h"
#include "ui/feedback/EmptyStateView.h"

#include <QStackedLayout>

TableTabViewController::TableTabViewController(const TabModel &tab, TabsCoordinator &tabs,
                                               ConnectionManager &connections)
    : TabViewController(tab, tabs),
      m_connections(connections),
      m_pages(new QStackedLayout(this)),
      m_inner(new TableModeViewController)
{
    m_pages->addWidget(new EmptyStateView("tablecells", "Not connected", "Connect to see the rows of this table."));
    m_pages->addWidget(m_inner);
    setFocusProxy(m_inner);

    connect(m_inner, &TableModeViewController::userInteracted, this, [this] { promoteFromPreview(); });
    // Queued, because being hidden ends a count, and a window hides its views when it is already half destroyed.
    connect(
        m_inner, &TableModeViewController::busyChanged, this, [this](bool isBusy) { setExecuting(isBusy); },
        Qt::QueuedConnection);
    connect(m_inner, &TableModeViewController::structureShown, this, [this] {
        if (engine())
            launch(readStructure());
    });
    connect(&connections, &ConnectionManager::currentSchemaChanged, this, [this] {
        if (m_hasLoaded && isVisible())
            followSession();
    });
    notifications().observe(brindleApplyInitialFilter, this, [this](const InitialFilterRequest &request) {
        if (request.tabId == tabId())
            load();
    });
}

void TableTabViewController::setOnBringRowToLocal(std::function<void(const SnapshotRoot &)> bring)
{
    m_inner->onBringRowToLocal = std::move(bring);
}

void TableTabViewController::didAppear()
{
    if (!m_hasLoaded)
        return load();
    const bool hasFetchedAgain = followSession();
    if (!hasFetchedAgain && engine() && settings().value(UserSettings::autoRefreshDataTab) && !m_inner->holdsRowEdits())
        m_inner->refresh();
}

void TableTabViewController::stopExecution() { m_inner->stop(); }

bool TableTabViewController::holdsUncommittedWork() const { return m_inner->holdsRowEdits(); }

QList<Question> TableTabViewController::lossQuestions()
{
    const QStringList rows = m_inner->unsavedRows();
    if (rows.isEmpty())
        return {};
    return { { "Discard the changes to " + counted(rows.size(), "row") + '?',
               "They have not been saved in the table “" + kind().tableRef().name
                   + "”: " + excerpt(rows.join("; "), 200, 1) + whereabouts(),
               "Discard" } };
}

QString TableTabViewController::connectionName() const
{
    return m_connections.connection(connectionId()).value_or(Connection()).name;
}

std::shared_ptr<SQLDatabaseEngine> TableTabViewController::engine() const
{
    return m_connections.engineOf<SQLDatabaseEngine>(connectionId());
}

QCoro::Task<> TableTabViewController::readStructure()
{
    const auto asked = engine();
    QString problem;
    try {
        co_await awaitFor(this, m_connections.readSchema());
    } catch (const std::exception &error) {
        problem = isCancellation(error) ? "" : errorMessage(error);
    }
    if (engine() == asked) // else a later session has told it
        m_inner->showStructureProblem(problem);
}

/// A table that is newer than the schema that was read still shows its rows.
TableInfo TableTabViewController::table() const
{
    const auto &[schema, name] = kind().tableRef();
    const std::optional<SchemaInfo> &known = m_connections.currentSchema();
    const TableInfo *found = known ? known->find(schema, name) : nullptr;
    return found ? *found : TableInfo { .name = name, .schema = schema };
}

/// The filter waits in the payload until there is an engine, and is applied only once.
void TableTabViewController::load()
{
    m_hasLoaded = bool(engine());
    if (!m_hasLoaded)
        return;
    auto saved = payload<TablePayload>();
    const std::optional<QString> initialFilter = std::exchange(saved.initialFilter, std::nullopt);
    if (initialFilter)
        savePayload(saved);
    if (leadsElsewhereNow())
        m_inner->strandRowEdits();
    m_source = m_connections.activeConnection();
    m_inner->loadTable(table(), engine(), initialFilter.value_or(""));
    m_pages->setCurrentWidget(m_inner);
}

bool TableTabViewController::leadsElsewhereNow() const
{
    return m_source && !leadToSameDatabase(*m_source, *m_connections.activeConnection());
}

bool TableTabViewController::followSession()
{
    if (!engine())
        return false;
    if (!leadsElsewhereNow())
        return m_inner->setEngine(engine(), table());
    load();
    return true;
}
