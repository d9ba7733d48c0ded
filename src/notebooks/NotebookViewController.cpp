#include "notebooks/NotebookViewController.h"

#include "editor/completion/TypingAssistant.h"
#include "notebooks/CellCompletions.h"
#include "notebooks/DatabaseBar.h"
#include "notebooks/cells/CellColumn.h"
#include "notebooks/cells/NotebookMarkdownCellView.h"
#include "notebooks/cells/NotebookQueryCellView.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/Cause.h"
#include "platform/UUID.h"
#include "ui/Commands.h"
#include "ui/Layouts.h"
#include "ui/overlays/Questions.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QPlainTextEdit>

static bool isUntouched(const NotebookCell &cell)
{
    return !cell.result && (cell.source.isEmpty() || cell.source == NotebookCell::make(cell.type).source);
}

NotebookViewController::NotebookViewController(std::optional<NotebookDocument> document, NotebookSession session,
                                               QWidget *parent)
    : QWidget(parent),
      m_session(session),
      m_document(document.value_or(NotebookDocument())),
      m_runner(new CellRunner(session, this)),
      m_completions(new CellCompletions(session, this)),
      m_databaseBar(new DatabaseBar(session, this)),
      m_column(new CellColumn([this](const QString &cellId) { return makeCellView(cellId); }))
{
    setAccessibleName("Notebook");
    stackFlush(this, { m_databaseBar, m_column });
    m_databaseBar->setDatabase(m_document.database());
    m_completions->setMongoDatabase(m_document.database());
    if (!document)
        addCell(defaultCellType(), 0);
    m_column->setCells(m_document.cells);

    connect(m_runner, &CellRunner::stateChanged, this, [this](const QString &cellId) {
        showStateOf(cellId);
        emit runningChanged(m_runner->isRunning());
    });
    connect(m_runner, &CellRunner::queryRan, this, &NotebookViewController::queryRan);
    connect(m_runner, &CellRunner::finished, this, [this](const NotebookCell &ran, const CellResult &result) {
        noteConnection(m_document.connection ? m_document.connection->database : std::nullopt);
        changeCell(ran.id, [&](NotebookCell &cell) {
            cell.result = result;
            // What was typed during the run is newer than the result, even in the file, which keeps whole seconds.
            if (cell.source != ran.source)
                cell.sourceModifiedAt = result.executedAt + std::chrono::seconds(1);
        });
    });
    connect(m_completions, &CellCompletions::changed, this, [this] {
        for (NotebookQueryCellView *view : m_column->findChildren<NotebookQueryCellView *>())
            m_completions->supply(*view);
    });
    connect(m_databaseBar, &DatabaseBar::databasePicked, this, [this](const QString &database) {
        setDatabase(database);
        emit documentChanged();
    });
    connect(m_column, &CellColumn::insertRequested, this, &NotebookViewController::showInsertMenu);
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *focus) { followKeyboard(focus); });
}

// The keyboard still moves while the cells are deleted.
NotebookViewController::~NotebookViewController() { qApp->disconnect(this); }

NotebookCellView *NotebookViewController::makeCellView(const QString &cellId)
{
    const NotebookCell &cell = m_document.cells.at(m_document.indexOf(cellId));
    NotebookCellView *view = nullptr;
    if (cell.type == CellType::markdown) {
        view = new NotebookMarkdownCellView(cell);
    } else {
        auto *query = new NotebookQueryCellView(cell);
        query->setState(cell, m_runner->stateOf(cellId));
        m_completions->supply(*query);
        connect(query, &NotebookQueryCellView::runRequested, this, [this, cellId] { runCell(cellId); });
        connect(query, &NotebookQueryCellView::stopRequested, this, [this, cellId] { m_runner->stop(cellId); });
        connect(query, &NotebookQueryCellView::chartChosen, this,
                [this, cellId](const std::optional<ChartConfig> &chart) {
                    changeCell(cellId, [&chart](NotebookCell &charted) { charted.chart = chart; });
                });
        view = query;
    }
    connect(view, &NotebookCellView::sourceChanged, this,
            [this, cellId](const QString &source) { updateSource(cellId, source); });
    connect(view, &NotebookCellView::deleteRequested, this, [this, cellId] { launch(deleteCell(cellId)); });

    // An editor is as tall as its text, so it is the column that must follow the caret, once the edit is through.
    QPlainTextEdit *editor = view->editorTextView();
    const auto followCaret = [this, editor] {
        if (editor->hasFocus())
            m_column->revealPlace(editor->viewport(), editor->cursorRect());
    };
    connect(editor, &QPlainTextEdit::cursorPositionChanged, editor, followCaret, Qt::QueuedConnection);
    return view;
}

void NotebookViewController::showStateOf(const QString &cellId)
{
    if (auto *view = qobject_cast<NotebookQueryCellView *>(m_column->viewOf(cellId)))
        view->setState(m_document.cells.at(m_document.indexOf(cellId)), m_runner->stateOf(cellId));
}

void NotebookViewController::changeCell(const QString &cellId, const std::function<void(NotebookCell &)> &change)
{
    const qsizetype index = m_document.indexOf(cellId);
    if (index < 0)
        return;
    // What has come of the current cell is to be seen, and of the one that was run last until the user goes on. What
    // comes of others moves nothing.
    const QWidget *changed = m_column->viewOf(cellId);
    const bool isInSight = changed && !changed->visibleRegion().isEmpty();
    change(m_document.cells[index]);
    showStateOf(cellId);
    if (isInSight && (cellId == m_focusedCellId || Cause::current().isLatest())) {
        // As far as there is room, also the one that the next key runs.
        if (m_document.indexOf(m_focusedCellId) == index + 1)
            m_column->reveal(m_focusedCellId);
        m_column->reveal(cellId);
    }
    emit documentChanged();
}

void NotebookViewController::updateSource(const QString &cellId, const QString &source)
{
    const qsizetype index = m_document.indexOf(cellId);
    if (index < 0 || m_document.cells.at(index).source == source)
        return;
    NotebookCell &cell = m_document.cells[index];
    cell.source = source;
    const bool isBackAtResult = cell.result && source == m_runner->stateOf(cellId).ranSource;
    cell.sourceModifiedAt = isBackAtResult ? cell.result->executedAt : currentTimestamp();
    showStateOf(cellId); // that its result is of another text
    emit textEdited();
}

void NotebookViewController::setDatabase(const QString &database)
{
    noteConnection(database);
    m_databaseBar->setDatabase(database);
    m_completions->setMongoDatabase(database);
}

void NotebookViewController::noteConnection(const std::optional<QString> &database)
{
    m_document.connection = NotebookConnection { .id = uuidText(m_session.connectionId),
                                                 .source = m_session.connection().value_or(Connection()).name,
                                                 .database = database };
}

CellType NotebookViewController::defaultCellType() const
{
    return m_session.isMongo() ? CellType::mongoShell : CellType::sql;
}

QString NotebookViewController::addCell(CellType type, qsizetype index)
{
    if (type == CellType::mongoShell && !m_document.connection && !m_session.connection()->database.isEmpty())
        setDatabase(m_session.connection()->database);
    return m_document.cells.insert(index, NotebookCell::make(type))->id;
}

void NotebookViewController::insertCell(CellType type, qsizetype index) { showNewOrder(addCell(type, index)); }

void NotebookViewController::insertQuery(const QString &source)
{
    QList<NotebookCell> &cells = m_document.cells;
    const qsizetype focused = m_document.indexOf(m_focusedCellId);
    qsizetype index = focused < 0 ? cells.size() : focused + 1;
    if (index > 0 && isUntouched(cells.at(index - 1)))
        cells.removeAt(--index);
    const QString cellId = addCell(defaultCellType(), index);
    cells[index].source = source;
    showNewOrder(cellId);
}

void NotebookViewController::showInsertMenu(const std::optional<QString> &afterCellId, QWidget *button)
{
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const qsizetype index = afterCellId ? m_document.indexOf(*afterCellId) + 1 : m_document.cells.size();
    const auto offer = [&](const QString &title, CellType type) {
        menu->addAction(title, this, [this, type, index] { insertCell(type, index); });
    };
    offer("SQL Cell", CellType::sql);
    offer("Markdown Cell", CellType::markdown);
    if (m_session.isMongo())
        offer(afterCellId ? "Mongo Shell Cell" : "Mongo Shell", CellType::mongoShell);
    menu->popup(button->mapToGlobal(QPoint(0, button->height())));
}

void NotebookViewController::moveCell(qsizetype index, int distance)
{
    const qsizetype destination = index + distance;
    if (destination < 0 || destination >= m_document.cells.size())
        return;
    m_document.cells.swapItemsAt(index, destination);
    showNewOrder(m_document.cells.at(destination).id);
}

QCoro::Task<> NotebookViewController::deleteCell(QString cellId)
{
    const auto canGo = [=, this] { return m_document.cells.size() > 1 && m_document.indexOf(cellId) >= 0; };
    const auto questions = [=, this] {
        const QString source = canGo() ? m_document.cells.at(m_document.indexOf(cellId)).source : QString();
        const bool isRunning = m_runner->stateOf(cellId).isRunning;
        if (!isRunning && source.trimmed().isEmpty())
            return QList<Question>();
        const QString explanation = isRunning
            ? "This stops its query, and permanently removes the cell and its content."
            : "This will permanently remove the cell and its content.";
        return QList { Question { "Delete Cell?", explanation, "Delete", source } };
    };
    if (!co_await awaitFor(this, agreeToAll(this, canGo, questions, "The cell was not deleted")))
        co_return;
    const qsizetype index = m_document.indexOf(cellId);
    m_document.cells.removeAt(index);
    const QString neighbour = m_document.cells.at(std::min(index, m_document.cells.size() - 1)).id;
    showNewOrder(cellId == m_focusedCellId ? neighbour : QString());
    m_runner->stop(cellId); // also one that waits: nobody would see what it does
}

/// With an empty id the keyboard stays where it is.
void NotebookViewController::showNewOrder(const QString &cellToFocus)
{
    m_column->setCells(m_document.cells);
    if (!cellToFocus.isEmpty())
        focusCell(cellToFocus);
    for (NotebookMarkdownCellView *prose : m_column->findChildren<NotebookMarkdownCellView *>()) {
        if (prose->cellId() != m_focusedCellId)
            prose->showPreviewUnlessBlank();
    }
    emit documentChanged();
}

void NotebookViewController::runCell(const QString &cellId)
{
    if (auto *view = qobject_cast<NotebookQueryCellView *>(m_column->viewOf(cellId))) {
        view->typingAssistant().dismissList();
        m_runner->run(m_document.cells.at(m_document.indexOf(cellId)), m_document.database(),
                      whileSourceIsSame(cellId));
    }
}

StillSo NotebookViewController::whileSourceIsSame(const QString &cellId) const
{
    return whileSame([this, cellId] {
        const qsizetype index = m_document.indexOf(cellId);
        return index < 0 ? std::nullopt : std::optional(m_document.cells.at(index).source);
    });
}

bool NotebookViewController::isAtQuery() const
{
    const qsizetype index = m_document.indexOf(m_focusedCellId);
    return index >= 0 && m_document.cells.at(index).type != CellType::markdown;
}

void NotebookViewController::runCurrentCell()
{
    focusCell(m_focusedCellId);
    runCell(m_focusedCellId);
}

void NotebookViewController::stopAllCells() { m_runner->stopAll(); }

void NotebookViewController::focusCell(const QString &cellId)
{
    m_column->reveal(cellId).takeKeyboard();
    markFocused(cellId);
}

void NotebookViewController::focusInEvent(QFocusEvent *)
{
    if (!m_document.cells.isEmpty())
        focusCell(m_document.cells.at(std::max<qsizetype>(m_document.indexOf(m_focusedCellId), 0)).id);
}

/// Editors and menus both claim some of the notebook's keys, so they are taken before the widget sees them.
void NotebookViewController::followKeyboard(QWidget *focus)
{
    if (!m_column->isAncestorOf(focus))
        return;
    focus->installEventFilter(this);
    for (QWidget *around = focus; around != m_column; around = around->parentWidget()) {
        if (const auto *view = qobject_cast<NotebookCellView *>(around))
            markFocused(view->cellId());
    }
}

void NotebookViewController::markFocused(const QString &cellId)
{
    m_focusedCellId = cellId;
    for (NotebookCellView *view : m_column->views())
        view->setFocused(view->cellId() == cellId);
    notifications().post(brindleAvailableCommandsChanged);
}

bool NotebookViewController::eventFilter(QObject *, QEvent *event)
{
    if (event->type() != QEvent::ShortcutOverride && event->type() != QEvent::KeyPress)
        return false;
    const auto *pressed = static_cast<QKeyEvent *>(event);
    const auto key = notebookKeyOf(*pressed);
    if (!key)
        return false;
    event->accept();
    // A key that is held a moment too long must not run a cell twice or delete the next one.
    const bool mayRepeat = key == NotebookKey::moveUp || key == NotebookKey::moveDown;
    if (event->type() == QEvent::KeyPress && (mayRepeat || !pressed->isAutoRepeat()))
        pressKey(*key);
    return true;
}

void NotebookViewController::pressKey(NotebookKey key)
{
    const QString cellId = m_focusedCellId;
    const qsizetype index = m_document.indexOf(cellId);
    if (index < 0)
        return;
    switch (key) {
    case NotebookKey::run: return runCell(cellId);
    case NotebookKey::runAndAdvance:
        // The keyboard moves first, because the run may open a question, which must keep it.
        if (index + 1 < m_document.cells.size())
            focusCell(m_document.cells.at(index + 1).id);
        else
            insertCell(defaultCellType(), index + 1);
        return runCell(cellId);
    case NotebookKey::insertSQL: return insertCell(CellType::sql, index + 1);
    case NotebookKey::insertMarkdown: return insertCell(CellType::markdown, index + 1);
    case NotebookKey::moveUp: return moveCell(index, -1);
    case NotebookKey::moveDown: return moveCell(index, 1);
    case NotebookKey::deleteCell: return launch(deleteCell(cellId));
    }
}
