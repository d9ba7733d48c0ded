#include "tabcontent/frame/TabViewController.h"

#include "grid/export/ResultCommands.h"
#include "platform/waiting/Await.h"
#include "tabs/TabsCoordinator.h"
#include "ui/overlays/Alerts.h"

TabViewController::TabViewController(const TabModel &tab, TabsCoordinator &tabs)
    : m_tabs(tabs),
      m_tabId(tab.id),
      m_connectionId(tab.connectionId),
      m_kind(tab.kind)
{
    if (m_kind.type() != TabKind::Type::notebook) // which has many results, and an export of its own
        handleResultCommands(this);
}

QCoro::Task<bool> TabViewController::confirmClose()
{
    const QString title = model() ? model()->title : m_kind.defaultTitle();
    return asTask(confirmDestructive(
        this, "Discard pending changes?",
        QString("The tab “%1” holds changes that have not been committed.").arg(title) + whereabouts(), "Discard"));
}

QList<TabViewController::CloseWarning> TabViewController::warningOfRun() const
{
    if (!m_isExecuting)
        return {};
    return { { "Stop the running query?",
               "Closing the tab stops it. What it has committed so far stays, and the rest is not done.", "Stop",
               m_runEnd.get_token() } };
}

QString TabViewController::whereabouts() const
{
    const QString name = connectionName();
    return m_connectionId == m_tabs.activeConnectionId() || name.isEmpty()
        ? QString()
        : QString("\nIt belongs to the connection “%1”.").arg(name);
}

std::optional<std::stop_token> TabViewController::endOfExport() const { return endOfExportFrom(this); }

void TabViewController::setExecuting(bool isExecuting)
{
    if (std::exchange(m_isExecuting, isExecuting) == isExecuting)
        return;
    if (!isExecuting)
        std::exchange(m_runEnd, std::stop_source()).request_stop();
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
