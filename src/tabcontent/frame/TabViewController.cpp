#include "tabcontent/frame/TabViewController.h"

#include "grid/export/ResultCommands.h"
#include "tabs/TabsCoordinator.h"

TabViewController::TabViewController(const TabModel &tab, TabsCoordinator &tabs)
    : m_tabs(tabs),
      m_tabId(tab.id),
      m_connectionId(tab.connectionId),
      m_kind(tab.kind)
{
    if (m_kind.type() != TabKind::Type::notebook) // which has many results, and an export of its own
        handleResultCommands(this);
}

QList<Question> TabViewController::lossQuestions()
{
    if (!holdsUncommittedWork())
        return {};
    const QString title = model() ? model()->title : m_kind.defaultTitle();
    return { { "Discard pending changes?",
               QString("The tab “%1” holds changes that have not been committed.").arg(title) + whereabouts(),
               "Discard" } };
}

QList<Question> TabViewController::runQuestions() const
{
    if (!m_isExecuting)
        return {};
    return { { "Stop the running query?",
               "Closing the tab stops it. What it has committed so far stays, and the rest is not done.", "Stop" } };
}

QString TabViewController::whereabouts() const
{
    const QString name = connectionName();
    return m_connectionId == m_tabs.activeConnectionId() || name.isEmpty()
        ? QString()
        : QString("\nIt belongs to the connection “%1”.").arg(name);
}

bool TabViewController::isExporting() const { return isExportingFrom(this); }

void TabViewController::setExecuting(bool isExecuting)
{
    if (std::exchange(m_isExecuting, isExecuting) != isExecuting)
        emit executingChanged(isExecuting);
}

void TabViewController::savePayload(const TabPayload &payload)
{
    if (model())
        m_tabs.updatePayload(m_tabId, payload);
}

void TabViewController::promoteFromPreview()
{
    if (model() == m_tabs.activeTab())
        m_tabs.promoteActivePreviewTab();
}

const TabModel *TabViewController::model() const
{
    const TabModel *tab = m_tabs.registry().tab(m_tabId);
    return tab && tab->kind == m_kind ? tab : nullptr;
}
