#pragma once

#include "editor/history/HistoryTableModel.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/LatestRequest.h"

#include <QWidget>

class QLineEdit;
class QStackedLayout;
class QTableView;

/// Lists and searches the queries that were run. It loads anew each time it is shown, and runs nothing itself.
class HistoryPanelViewController final : public QWidget {
    Q_OBJECT
public:
    explicit HistoryPanelViewController(HistoryTableModel::ConnectionNames names, QWidget *parent = nullptr);

    /// For a query that ends while the panel is open.
    void reload();

signals:
    void querySelected(const QString &sql);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    QWidget *makeHeader();
    void setUpTable();
    void fitQueryColumn();
    bool pressKeyInTable(int key);
    std::optional<HistoryEntry> currentEntry() const;
    void showMenu(const HistoryEntry &entry, const QPoint &globalPlace);

    QCoro::Task<> load();
    QCoro::Task<> deleteEntry(HistoryEntry entry);
    QCoro::Task<> clearHistory();

    HistoryTableModel m_entries;
    QLineEdit *m_search;
    QTableView *m_table;
    QStackedLayout *m_pages;
    LatestRequest m_loadRequest;
};
