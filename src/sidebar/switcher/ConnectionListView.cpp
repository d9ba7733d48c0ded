/*
 * Shows the saved connections as a searchable list with a bar of buttons below, and reports the
 * user's choices as signals. setConnections rebuilds the rows, and applySearch then decides which
 * are visible, in what order, and which note stands in for an empty list. Search, Return and the
 * arrow keys all go through matchingRows, so they agree on the rows and their order. The search
 * text outlasts new connections and is applied to them again.
 */
#include "sidebar/switcher/ConnectionListView.h"

#include "platform/text/FullNameFirst.h"
#include "sidebar/switcher/ConnectionRow.h"
#include "ui/look/BNThemedView.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SearchField.h"
#include "ui/controls/WrappingLabel.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QScrollArea>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

/// Without letter case and accents.
QString folded(const QString &text)
{
    // Decomposing must come first: it splits "É" into "E" and a separate accent, which can then be
    // removed, leaving "e".
    return text.normalized(QString::NormalizationForm_D).toCaseFolded().removeIf([](QChar each) {
        return each.isMark();
    });
}

QString nameOf(const ConnectionRow *row) { return row->connection().name; }
QString foldedName(const ConnectionRow *row) { return folded(nameOf(row)); }

// Expects a query that is already folded. An empty one is contained in each text, so it matches
// every connection.
bool matches(const Connection &connection, const QString &foldedQuery)
{
    QStringList texts { connection.name, connection.host, connection.database, displayName(connection.type),
                        rawValue(connection.environment) };
    if (const auto &snapshot = connection.managedSnapshot)
        texts << snapshot->sourceConnectionName.value_or(QString()) << snapshot->rootTableName.value_or(QString())
              << "snapshot";
    return std::ranges::any_of(texts, [&](const QString &text) { return folded(text).contains(foldedQuery); });
}

}

ConnectionListView::ConnectionListView(SwitcherActions addedActions, QWidget *parent)
    : QWidget(parent),
      m_addedActions(std::move(addedActions)),
      m_search(new SearchField("Search connections")),
      m_scrollArea(new QScrollArea),
      m_rowLayout(new QVBoxLayout),
      m_emptyNote(new WrappingLabel({}, Font::body(), Color::secondaryLabel))
{
    m_search->setObjectName("connectionSearch");
    // The filter sees the arrow keys before the line edit does, which lets Down lead from the
    // search into the rows.
    m_search->installEventFilter(this);
    setFocusProxy(m_search);
    connect(m_search, &QLineEdit::textChanged, this, &ConnectionListView::applySearch);
    // Goes through the row's click, so Return takes the same path as the mouse.
    connect(m_search, &QLineEdit::returnPressed, this, [this] {
        if (ConnectionRow *chosen = rowForReturn())
            chosen->click();
    });

    m_emptyNote->setAlignment(Qt::AlignCenter);
    m_rowLayout->setSpacing(4);
    auto *list = new BNThemedView(Color::popoverBackground);
    auto *listLayout = flushColumn(list);
    listLayout->addLayout(m_rowLayout);
    listLayout->addWidget(m_emptyNote, 1);
    listLayout->addStretch();
    m_scrollArea->setWidget(list);
    m_scrollArea->setWidgetResizable(true);
    m_scrollArea->setFrameShape(QFrame::NoFrame);
    m_scrollArea->viewport()->setAutoFillBackground(false);
    // Focus moves between the search and the rows; the area around them should not be a stop of
    // its own.
    m_scrollArea->setFocusPolicy(Qt::NoFocus);
    m_scrollArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);

    auto *divider = new BNThemedView(Color::separator);
    divider->setFixedHeight(1);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(12, 12, 12, 12);
    layout->setSpacing(Metric::gap);
    layout->addWidget(m_search);
    layout->addWidget(m_scrollArea, 1);
    layout->addWidget(divider);
    layout->addLayout(makeBottomBar());
    // Widens beyond 360 when the contents need it, for example because added actions bring more
    // buttons. The height stays at 400, and longer lists scroll.
    setFixedSize(qMax(360, layout->minimumSize().width()), 400);
}

QLayout *ConnectionListView::makeBottomBar()
{
    auto *add = new QPushButton(symbol("plus"), "Add Connection…");
    connect(add, &QPushButton::clicked, this, &ConnectionListView::addRequested);
    auto *close = new QPushButton("Close");
    connect(close, &QPushButton::clicked, this, &ConnectionListView::closeRequested);
    auto *bar = new QHBoxLayout;
    bar->addWidget(add);
    for (const SwitcherActions::Button &action : std::as_const(m_addedActions.buttons)) {
        auto *button = new QPushButton(symbol(action.symbolName), action.title);
        // The request to close goes out before the action runs. The action is captured by value,
        // so the button does not rely on the loop's variable.
        connect(button, &QPushButton::clicked, this, [this, action] {
            emit closeRequested();
            action.run();
        });
        bar->addWidget(button);
    }
    bar->addStretch();
    bar->addWidget(close);
    return bar;
}

void ConnectionListView::setConnections(const QList<Connection> &connections,
                                        const std::optional<Connection> &activeConnection, bool isActiveLost,
                                        const std::optional<QString> &unreadableFile)
{
    m_unreadableFile = unreadableFile;
    // Later, because it may be a row's own click that has changed the connections.
    for (ConnectionRow *row : std::exchange(m_rows, {})) {
        // Deletion waits for the event loop, so the old row must be hidden now or it would show
        // beside the new ones.
        row->hide();
        row->deleteLater();
    }
    for (const Connection &connection : connections) {
        using enum ConnectionRow::Session;
        // Compared by id, since the active connection may differ in other fields from its saved
        // entry. Its row shows the active copy.
        const bool isActive = activeConnection && activeConnection->id == connection.id;
        auto *row = new ConnectionRow(isActive ? *activeConnection : connection,
                                      !isActive          ? none
                                          : isActiveLost ? lost
                                                         : connected);
        // Carries the entry from the list, also where the row shows the active copy. It is
        // captured by value because the list belongs to the caller.
        connect(row, &ConnectionRow::clicked, this, [this, connection] { emit connectionSelected(connection); });
        connect(row, &ConnectionRow::menuRequested, this,
                [this, connection](const QPoint &place) { showMenu(connection, place); });
        row->installEventFilter(this);
        m_rowLayout->addWidget(row);
        m_rows << row;
    }
    // New rows have not been filtered yet, and the note may have to change as well.
    applySearch();
}

void ConnectionListView::showMenu(const Connection &connection, const QPoint &globalPlace)
{
    auto *menu = new QMenu(this);
    // popup returns at once, so the menu lives on the heap and deletes itself when it closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    // Snapshots cannot be edited from here, but they can be deleted.
    if (!connection.managedSnapshot) {
        menu->addAction(symbol("square.and.pencil"), "Edit Connection…", this,
                        [this, connection] { emit editRequested(connection); });
    }
    for (const SwitcherActions::MenuItem &action : std::as_const(m_addedActions.menuItems)) {
        menu->addAction(symbol(action.symbolName), action.title, this, [this, action, connection] {
            emit closeRequested();
            action.run(connection);
        });
    }
    menu->addSeparator();
    menu->addAction(symbol("trash", Color::systemRed),
                    connection.managedSnapshot ? "Delete Snapshot…" : "Delete Connection…", this,
                    [this, connection] { emit deleteRequested(connection); });
    menu->popup(globalPlace);
}

QList<ConnectionRow *> ConnectionListView::matchingRows() const
{
    const QString typed = m_search->text().trimmed();
    const QString query = folded(typed);
    QList<ConnectionRow *> rows = m_rows;
    // Works on a copy: m_rows keeps the order in which the connections came, and each search
    // starts from that, not from the last result.
    rows.removeIf([&query](const ConnectionRow *row) { return !matches(row->connection(), query); });
    putFullNameFirst(rows, query, &foldedName);
    // Names are compared first folded and then as typed. rowForReturn counts them in the same two
    // ways and takes the first row, so the two methods must change together.
    putFullNameFirst(rows, typed, &nameOf);
    return rows;
}

/// The only one that matches, or else the only one that is called so, if need be to the letter.
ConnectionRow *ConnectionListView::rowForReturn() const
{
    const auto rows = matchingRows();
    const QString typed = m_search->text().trimmed();
    // With "prod" and "prod-eu", typing "prod" matches both, but only one is called so, and Return
    // opens it. With "Prod" and "prod" the exact spelling decides. Two connections both called
    // "prod" give null, and Return does nothing. A lone connection is chosen even without a query.
    const bool isClear = rows.size() == 1 || std::ranges::count(rows, folded(typed), &foldedName) == 1
        || std::ranges::count(rows, typed, &nameOf) == 1;
    return isClear ? rows.first() : nullptr;
}

void ConnectionListView::applySearch()
{
    const auto matching = matchingRows();
    for (ConnectionRow *row : std::as_const(m_rows))
        row->setVisible(matching.contains(row));
    // Adding a widget that the layout already holds moves it instead of doubling it.
    for (ConnectionRow *row : matching)
        m_rowLayout->addWidget(row); // to the end, and so into their order
    // Rows that exist but are hidden mean that the search found nothing. Only without any rows
    // does it matter whether the file could not be read or nothing has been saved.
    if (!m_rows.isEmpty())
        m_emptyNote->setText("No matching connections.");
    else if (m_unreadableFile)
        m_emptyNote->setText("Your connections are missing: " + *m_unreadableFile
                             + " could not be read. The file is kept.");
    else
        m_emptyNote->setText("No saved connections yet.");
    m_emptyNote->setVisible(matching.isEmpty());
}

void ConnectionListView::moveFocus(const QObject *from, int step)
{
    const auto rows = matchingRows();
    // The search field is not among the rows, so its position is -1: Down leads to row 0, and Up
    // gives -2, which stays in the search. Up from the first row returns there too, and Down from
    // the last does nothing.
    const qsizetype next = rows.indexOf(from) + step;
    if (next < 0) {
        m_search->setFocus();
    } else if (next < rows.size()) {
        rows[next]->setFocus();
        // Setting the focus alone does not scroll the row into view.
        m_scrollArea->ensureWidgetVisible(rows[next], 0, 0);
    }
}

bool ConnectionListView::eventFilter(QObject *watched, QEvent *event)
{
    // The cast is valid only for key events, so other events count as key 0 and pass through.
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->key() : 0;
    if (key != Qt::Key_Up && key != Qt::Key_Down)
        return false;
    moveFocus(watched, key == Qt::Key_Up ? -1 : 1);
    // Consumes the key even at the end of the list, so that nothing else reacts to it.
    return true;
}
