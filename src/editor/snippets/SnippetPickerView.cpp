#include "editor/snippets/SnippetPickerView.h"

#include "editor/snippets/SnippetEditorView.h"
#include "editor/snippets/SnippetRowDelegate.h"
#include "model/store/SnippetStore.h"
#include "platform/text/FullNameFirst.h"
#include "ui/look/BNThemedView.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/accessibility/AccessibleContent.h"
#include "ui/controls/PassiveListView.h"
#include "ui/overlays/KeyablePanel.h"

#include <QGridLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QScopeGuard>
#include <QToolButton>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

constexpr QSize panelSize { 500, 400 };
constexpr QKeyCombination rowMenuKey = Qt::SHIFT | Qt::Key_F10;
constexpr QKeyCombination newSnippetKey = Qt::CTRL | Qt::Key_N;

QWidget *makeFooter()
{
    auto *footer = new BNThemedView(Color::clear, Qt::TopEdge);
    footer->setFixedHeight(Metric::footer);
    auto *row = new QHBoxLayout(footer);
    row->setContentsMargins(16, 0, 16, 0);
    row->setSpacing(4);
    const auto addText
        = [row](const QString &text) { row->addWidget(new Label(text, Font::footnote(), Color::tertiaryLabel)); };
    for (const auto &[symbolName, meaning] :
         { std::pair { "return", "select" }, { "arrow.up.arrow.down", "navigate" }, { "escape", "dismiss" } }) {
        row->addWidget(new SymbolView(symbolName, Color::tertiaryLabel, 12));
        addText(meaning);
        row->addSpacing(12);
    }
    row->addStretch();
    addText(QKeySequence(newSnippetKey).toString(QKeySequence::NativeText) + " new");
    row->addSpacing(12);
    addText(QKeySequence(rowMenuKey).toString(QKeySequence::NativeText) + " edit");
    return footer;
}

}

SnippetPickerView::SnippetPickerView(QWidget *parent)
    : QWidget(parent),
      m_search(new QLineEdit),
      m_list(new PassiveListView(&m_names, new SnippetRowDelegate(m_snippets))),
      m_emptyNote(new Label({}, Font::body(), Color::tertiaryLabel))
{
    setFixedSize(panelSize);

    m_list->setObjectName("snippetList");
    m_list->setAccessibleName("Snippets");
    m_list->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(m_list, &QListView::clicked, this, &SnippetPickerView::choose);
    connect(m_list, &QWidget::customContextMenuRequested, this,
            [this](const QPoint &place) { showMenu(m_list->indexAt(place), place); });

    auto *listArea = new QGridLayout;
    listArea->setContentsMargins(Metric::gap, Metric::gap, Metric::gap, Metric::gap);
    listArea->addWidget(m_list, 0, 0);
    listArea->addWidget(m_emptyNote, 0, 0, Qt::AlignCenter);
    m_emptyNote->hide();
    auto *layout = flushColumn(this);
    layout->addWidget(makeSearchBar());
    layout->addLayout(listArea, 1);
    layout->addWidget(makeFooter());
    setFocusProxy(m_search);
}

QWidget *SnippetPickerView::makeSearchBar()
{
    m_search->setObjectName("snippetSearch");
    connect(m_search, &QLineEdit::textChanged, this, [this] {
        selectRow(0);
        launch(loadSnippets());
    });

    QToolButton *create = makeSymbolButton("plus.circle", "New Snippet", Metric::controlHeight, 18);
    create->setIcon(symbol("plus.circle", Color::accent));
    create->setAccessibleName("Create new snippet");
    create->setFocusPolicy(Qt::NoFocus);
    connect(create, &QToolButton::clicked, this, [this] { edit(std::nullopt); });
    return KeyablePanel::makeSearchBar(m_search, "Search snippets...", create);
}

bool SnippetPickerView::eventFilter(QObject *, QEvent *event)
{
    // The menu key belongs to the chosen row, not to the search field.
    if (event->type() == QEvent::ContextMenu
        && static_cast<QContextMenuEvent *>(event)->reason() == QContextMenuEvent::Keyboard) {
        showMenu(m_list->currentIndex(), m_list->visualRect(m_list->currentIndex()).center());
        return true;
    }
    return event->type() == QEvent::KeyPress && pressKey(*static_cast<QKeyEvent *>(event));
}

bool SnippetPickerView::pressKey(const QKeyEvent &key)
{
    const QModelIndex current = m_list->currentIndex();
    if (key.key() == Qt::Key_Up)
        selectRow(current.row() - 1);
    else if (key.key() == Qt::Key_Down)
        selectRow(current.row() + 1);
    else if (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter)
        m_isLoading ? void(m_choosesWhenLoaded = true) : choose(current);
    else if (key.key() == Qt::Key_Escape)
        emit dismissed();
    else if (key.keyCombination() == newSnippetKey)
        edit(std::nullopt);
    else
        return key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab; // the focus stays in the panel
    return true;
}

void SnippetPickerView::showEvent(QShowEvent *)
{
    m_search->installEventFilter(this); // now that it has its look, whose own filters must come after this one
    setFocus();
    launch(loadSnippets());
}

void SnippetPickerView::selectRow(int row) { m_list->selectRow(row, QAbstractItemView::PositionAtCenter); }

void SnippetPickerView::choose(const QModelIndex &index)
{
    if (index.isValid())
        emit selected(Snippet(m_snippets.at(index.row())));
}

void SnippetPickerView::showMenu(const QModelIndex &index, const QPoint &place)
{
    if (!index.isValid())
        return;
    const Snippet snippet = m_snippets.at(index.row());
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction("Edit", this, [this, snippet] { edit(snippet); });
    menu->addAction("Delete", this, [this, snippet] { launch(deleteSnippet(snippet)); });
    menu->popup(m_list->viewport()->mapToGlobal(place));
}

void SnippetPickerView::edit(const std::optional<Snippet> &snippet)
{
    auto *sheet = new SnippetEditorView(snippet, this);
    connect(sheet, &SnippetEditorView::saveRequested, this,
            [this, sheet](const Snippet &edited) { launch(saveSnippet(edited, sheet)); });
    // However it closes: a save may still have been under way.
    connect(sheet, &QDialog::finished, this, [this] { launch(loadSnippets()); });
    sheet->open();
}

QCoro::Task<> SnippetPickerView::loadSnippets()
{
    const auto stop = m_loadRequest.begin();
    m_isLoading = true;
    const auto loaded = qScopeGuard([this, stop] {
        if (!stop.stop_requested())
            m_isLoading = false;
    });
    const QList<Snippet> snippets = co_await awaitFor(this, SnippetStore::shared().search(m_search->text()));
    if (stop.stop_requested())
        co_return;
    const int row = m_list->currentIndex().row();
    m_snippets = snippets;
    const QString typed = m_search->text().trimmed();
    putFullNameFirst(m_snippets, typed, &Snippet::keyword);
    putFullNameFirst(m_snippets, typed, &Snippet::name);
    QStringList names;
    for (const Snippet &snippet : std::as_const(m_snippets))
        names << snippet.name;
    m_names.setStringList(names);
    m_emptyNote->setText(m_search->text().isEmpty() ? "No snippets yet" : "No matching snippets");
    m_emptyNote->setVisible(snippets.isEmpty());
    selectRow(row);
    readPart(m_search); // the user types on
    if (std::exchange(m_choosesWhenLoaded, false) && isVisible())
        choose(m_list->currentIndex());
}

QCoro::Task<> SnippetPickerView::saveSnippet(Snippet snippet, SnippetEditorView *sheet)
{
    try {
        co_await awaitFor(sheet, SnippetStore::shared().save(snippet));
        sheet->accept();
    } catch (const std::exception &error) {
        sheet->showRefusal(errorMessage(error));
    }
}

QCoro::Task<> SnippetPickerView::deleteSnippet(Snippet snippet)
{
    co_await awaitFor(this, SnippetStore::shared().remove(snippet));
    co_await loadSnippets();
}
