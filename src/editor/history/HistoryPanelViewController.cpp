#include "editor/history/HistoryPanelViewController.h"

#include "editor/text/DocumentText.h"
#include "model/store/HistoryStore.h"
#include "ui/look/BNThemedView.h"
#include "ui/Commands.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/MenuItems.h"
#include "ui/look/Symbols.h"
#include "ui/controls/ColorKeepingDelegate.h"
#include "ui/controls/SearchField.h"
#include "ui/controls/SecondClick.h"
#include "ui/feedback/EmptyStateView.h"
#include "ui/overlays/Alerts.h"

#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QStackedLayout>
#include <QTableView>

using namespace DesignTokens;

namespace {

enum Page { tablePage, noHistoryPage };

}

HistoryPanelViewController::HistoryPanelViewController(HistoryTableModel::ConnectionNames names, QWidget *parent)
    : QWidget(parent),
      m_entries(std::move(names)),
      m_search(new SearchField("Search queries...")),
      m_table(new QTableView),
      m_pages(new QStackedLayout)
{
    setUpTable();
    auto *layout = flushColumn(this);
    layout->addWidget(makeHeader());
    layout->addLayout(m_pages, 1);
    m_pages->addWidget(m_table);
    m_pages->addWidget(new EmptyStateView("clock.arrow.circlepath", "No History", "Queries that you run appear here."));
    setFocusProxy(m_search);
    setTabOrder(m_search, m_table);
}

void HistoryPanelViewController::reload() { launch(load()); }

QWidget *HistoryPanelViewController::makeHeader()
{
    m_search->setObjectName("historySearch");
    m_search->setProperty("small", true);
    m_search->setMaximumWidth(250);
    m_search->installEventFilter(this);
    connect(m_search, &QLineEdit::textChanged, this, &HistoryPanelViewController::reload);

    QPushButton *clear = makeSmallButton("Clear");
    clear->setProperty("danger", true);
    clear->setFlat(true);
    connect(clear, &QPushButton::clicked, this, [this] { launch(clearHistory()); });

    auto *header = new BNThemedView(Color::windowBackground, Qt::BottomEdge);
    header->setFixedHeight(Metric::footer + 1);
    auto *row = new QHBoxLayout(header);
    row->setContentsMargins(Metric::gap, 0, Metric::gap, 1);
    row->setSpacing(Metric::gap);
    row->addWidget(new Label("History", Font::bodyMedium()));
    row->addWidget(m_search, 1);
    row->addStretch();
    row->addWidget(clear);
    return header;
}

void HistoryPanelViewController::setUpTable()
{
    m_table->setObjectName("historyTable");
    m_table->setAccessibleName("History");
    m_table->setModel(&m_entries);
    m_table->setItemDelegate(new ColorKeepingDelegate(m_table));
    m_table->setFrameShape(QFrame::NoFrame);
    m_table->setShowGrid(false);
    m_table->setWordWrap(false);
    m_table->setAlternatingRowColors(true);
    m_table->setSelectionBehavior(QAbstractItemView::SelectRows);
    m_table->setSelectionMode(QAbstractItemView::SingleSelection);
    m_table->setTabKeyNavigation(false);
    m_table->verticalHeader()->hide();
    m_table->verticalHeader()->setDefaultSectionSize(Metric::tableRow);

    QHeaderView *columns = m_table->horizontalHeader();
    columns->setFont(Font::headerSemibold());
    columns->setHighlightSections(false);
    columns->setMinimumSectionSize(24);
    columns->setSectionResizeMode(QHeaderView::Fixed);
    columns->resizeSection(HistoryTableModel::status, 24);
    columns->resizeSection(HistoryTableModel::connection, 140);
    columns->resizeSection(HistoryTableModel::duration, 88);
    columns->resizeSection(HistoryTableModel::rows, 80);
    columns->resizeSection(HistoryTableModel::time, 180);

    m_table->installEventFilter(this);
    m_table->viewport()->installEventFilter(this);
    connect(m_table, &QTableView::doubleClicked, this,
            [this](const QModelIndex &index) { emit querySelected(m_entries.entry(index.row()).sql); });
    handleCommand(
        m_table, Command::copy, [this] { QApplication::clipboard()->setText(currentEntry()->sql); },
        [this] { return currentEntry().has_value(); });
}

void HistoryPanelViewController::fitQueryColumn()
{
    QHeaderView *columns = m_table->horizontalHeader();
    const int others = columns->length() - columns->sectionSize(HistoryTableModel::sql);
    // In a narrow panel the other columns scroll out of sight before the query does.
    columns->resizeSection(HistoryTableModel::sql, std::max(200, m_table->viewport()->width() - others));
}

bool HistoryPanelViewController::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::Resize && watched == m_table->viewport())
        fitQueryColumn();
    if (event->type() == QEvent::ContextMenu && watched != m_search) {
        const auto *request = static_cast<QContextMenuEvent *>(event);
        const bool byMouse = request->reason() == QContextMenuEvent::Mouse;
        const QModelIndex index = byMouse ? m_table->indexAt(request->pos()) : m_table->currentIndex();
        const QPoint rowCentre = m_table->viewport()->mapToGlobal(m_table->visualRect(index).center());
        if (index.isValid())
            showMenu(m_entries.entry(index.row()), byMouse ? request->globalPos() : rowCentre);
        return true;
    }
    // Ctrl+Return would run the editor's query, and not the chosen one.
    if (event->type() == QEvent::ShortcutOverride && isReturn(*static_cast<QKeyEvent *>(event))) {
        event->accept();
        return true;
    }
    if (event->type() != QEvent::KeyPress)
        return false;
    const int key = static_cast<QKeyEvent *>(event)->key();
    if (watched != m_search)
        return pressKeyInTable(key);
    if (key != Qt::Key_Down || m_entries.rowCount() == 0)
        return false;
    m_table->selectRow(0);
    m_table->setFocus();
    return true;
}

void HistoryPanelViewController::showEvent(QShowEvent *event)
{
    if (!event->spontaneous())
        setFocus();
    reload();
}

bool HistoryPanelViewController::pressKeyInTable(int key)
{
    const auto entry = currentEntry();
    if (entry && (key == Qt::Key_Return || key == Qt::Key_Enter))
        emit querySelected(entry->sql);
    else if (entry && key == Qt::Key_Delete)
        launch(deleteEntry(*entry));
    else
        return false;
    return true;
}

std::optional<HistoryEntry> HistoryPanelViewController::currentEntry() const
{
    const QModelIndexList selected = m_table->selectionModel()->selectedRows();
    return selected.isEmpty() ? std::nullopt : std::optional(m_entries.entry(selected.first().row()));
}

void HistoryPanelViewController::showMenu(const HistoryEntry &entry, const QPoint &globalPlace)
{
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction("Insert in Editor", this, [this, entry] { emit querySelected(entry.sql); });
    menu->addAction("Copy SQL", this, [entry] { QApplication::clipboard()->setText(entry.sql); });
    menu->addSeparator();
    menu->addAction(symbol("trash"), "Delete", this, [this, entry] { launch(deleteEntry(entry)); });
    if (entry.errorMessage) {
        menu->addSeparator();
        menu->addAction(plainTitle(oneLinePreview(entry.errorMessage->simplified(), 120)))->setEnabled(false);
    }
    menu->popup(globalPlace);
}

QCoro::Task<> HistoryPanelViewController::load()
{
    const auto stop = m_loadRequest.begin();
    const QList<HistoryEntry> entries = co_await awaitFor(this, HistoryStore::shared().search(m_search->text()));
    if (stop.stop_requested())
        co_return;
    const auto selected = currentEntry();
    m_entries.setEntries(entries);
    m_pages->setCurrentIndex(entries.isEmpty() && m_search->text().isEmpty() ? noHistoryPage : tablePage);
    if (const qsizetype row = selected ? entries.indexOf(*selected) : -1; row >= 0)
        m_table->selectRow(int(row));
}

QCoro::Task<> HistoryPanelViewController::deleteEntry(HistoryEntry entry)
{
    const int row = m_table->currentIndex().row();
    co_await awaitFor(this, HistoryStore::shared().remove(entry));
    co_await load();
    m_table->selectRow(std::min(row, m_entries.rowCount() - 1));
}

QCoro::Task<> HistoryPanelViewController::clearHistory()
{
    if (!co_await awaitFor(this,
                           confirmDestructive(this, "Clear Query History",
                                              "This will permanently delete all history entries.", "Clear", alwaysSo)))
        co_return;
    co_await awaitFor(this, HistoryStore::shared().clear());
    co_await load();
}
