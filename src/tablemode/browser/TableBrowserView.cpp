#include "tablemode/browser/TableBrowserView.h"

#include "model/connection/ConnectionDestination.h"
#include "platform/waiting/Await.h"
#include "platform/text/CountText.h"
#include "tablemode/browser/DataEditorBar.h"
#include "tablemode/browser/TableDataTab.h"
#include "ui/Commands.h"
#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SegmentedPicker.h"

#include <QBoxLayout>
#include <QKeyEvent>

using namespace DesignTokens;

static SegmentedPicker *makeTabPicker()
{
    auto *picker = new SegmentedPicker({ "Data", "Structure", "Indexes", "Foreign Keys", "DDL" });
    picker->setAccessibleName("Part of the table");
    int segment = 0;
    for (const char *name : { "tablecells.fill", "list.bullet.rectangle", "bolt", "link", "doc.text" })
        picker->setSegmentIcon(segment++, symbol(name));
    return picker;
}

TableBrowserView::TableBrowserView(TableInfo table, Connection connection, std::shared_ptr<SQLDatabaseEngine> engine,
                                   QWidget *parent)
    : BNThemedView(Color::controlBackground, {}, parent),
      m_table(std::move(table)),
      m_connection(std::move(connection)),
      m_engine(std::move(engine)),
      m_picker(makeTabPicker())
{
    auto *column = flushColumn(this);
    column->addWidget(makeHeader());
    showTab(TableViewTab::data);

    connect(m_picker, &SegmentedPicker::picked, this, [this](int index) { launch(pickTab(TableViewTab(index))); });
    connect(this, &TableBrowserView::committingChanged, m_picker, &QWidget::setDisabled);
}

QWidget *TableBrowserView::makeHeader()
{
    auto *header = new BNThemedView(Color::windowBackground, Qt::BottomEdge);
    header->setFixedHeight(Metric::toolbar);
    auto *row = new QHBoxLayout(header);
    row->setContentsMargins(16, 0, Metric::gap, 1);
    row->setSpacing(Metric::gap);
    row->addWidget(m_table.isView() ? new SymbolView("eye", Color::systemOrange)
                                    : new SymbolView("tablecells", Color::systemGreen));
    row->addWidget(new ElidedLabel(m_table.schema == "public" ? m_table.name : m_table.id(), Font::headline()));
    if (const auto count = m_table.estimatedRowCount)
        row->addWidget(
            new Label(QString("~%1 rows").arg(groupedDigits(*count)), Font::caption(), Color::secondaryLabel));
    row->addStretch();
    row->addWidget(m_picker);
    return header;
}

void TableBrowserView::setEngine(const std::optional<Connection> &connection, std::shared_ptr<SQLDatabaseEngine> engine)
{
    m_engine = connection && leadToSameDatabase(*connection, m_connection) ? std::move(engine) : nullptr;
    if (dataTab())
        dataTab()->setEngine(m_engine);
}

bool TableBrowserView::hasUncommittedChanges() const { return dataTab() && dataTab()->changeCount() > 0; }

QList<Question> TableBrowserView::discardQuestions(const QString &addition) const
{
    return dataTab() ? dataTab()->discardQuestions(addition) : QList<Question>();
}

bool TableBrowserView::isCommitting() const { return dataTab() && dataTab()->isCommitting(); }

void TableBrowserView::stop()
{
    if (dataTab())
        dataTab()->stop();
}

/// The keys that run a query mean nothing here, and must not run what stands in the editor above.
bool TableBrowserView::event(QEvent *event)
{
    if (event->type() == QEvent::ShortcutOverride) {
        const auto *key = static_cast<QKeyEvent *>(event);
        const QKeySequence keys(QKeyCombination(key->modifiers() & ~Qt::KeypadModifier, Qt::Key(key->key())));
        for (const Command command : { Command::executeQuery, Command::executeSelection }) {
            if (commandAction(command)->shortcuts().contains(keys)) {
                event->accept();
                return true;
            }
        }
    }
    return BNThemedView::event(event);
}

QCoro::Task<> TableBrowserView::pickTab(TableViewTab tab)
{
    if (tab == m_selectedTab)
        co_return;
    m_picker->setCurrentIndex(int(m_selectedTab));
    const auto questions = [this] { return discardQuestions(); };
    if (co_await awaitFor(this, agreeToAll(this, m_picking.begin(), questions, "The rows stay open")))
        showTab(tab);
}

void TableBrowserView::showTab(TableViewTab tab)
{
    m_selectedTab = tab;
    m_picker->setCurrentIndex(int(tab));
    handOverKeyboard(m_content, [this, tab] {
        setFocusProxy(nullptr);
        delete std::exchange(m_content, makeContent(tab));
        layout()->addWidget(m_content);
        setFocusProxy(m_content);
        return this;
    });
}

QWidget *TableBrowserView::makeContent(TableViewTab tab)
{
    if (tab != TableViewTab::data)
        return makeStructureView(tab, m_table, m_connection.type, m_engine);
    auto *content = new TableDataTab(m_table, m_engine);
    connect(content, &TableDataTab::committingChanged, this, &TableBrowserView::committingChanged);
    return content;
}

TableDataTab *TableBrowserView::dataTab() const { return qobject_cast<TableDataTab *>(m_content); }
