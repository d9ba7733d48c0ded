#include "grid/FindBarView.h"

#include "grid/DataGridViewController.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/controls/SearchField.h"

#include <QBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QShortcut>
#include <QToolButton>

using namespace DesignTokens;

FindBarView::FindBarView(DataGridViewController *grid, QWidget *keyScope)
    : BNThemedView(Color::windowBackground, Qt::BottomEdge, keyScope),
      m_grid(grid),
      m_field(new SearchField("Search in results...")),
      m_counter(new Label({}, Font::caption(), Color::secondaryLabel))
{
    m_field->setProperty("small", true);
    m_field->setMinimumWidth(120);
    m_field->setMaximumWidth(240);
    QWidget *matchControls = makeMatchControls();
    connect(m_field, &QLineEdit::textChanged, this, [=, this](const QString &text) {
        matchControls->setVisible(!text.isEmpty());
        m_grid->search(text);
    });
    connect(m_field, &QLineEdit::returnPressed, grid, &DataGridViewController::nextSearchMatch);
    connect(grid, &DataGridViewController::searchChanged, this, &FindBarView::showMatches);
    QToolButton *dismiss = makeSymbolButton("xmark", "Close search", 24, 12);
    connect(dismiss, &QToolButton::clicked, this, [this] { setOpen(false); });

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(Metric::gap, 3, Metric::gap, 4);
    row->setSpacing(Metric::gap);
    row->addWidget(m_field, 1);
    row->addWidget(matchControls);
    row->addStretch();
    row->addWidget(dismiss);
    matchControls->hide();
    addShortcuts(keyScope);
    hide();
}

QWidget *FindBarView::makeMatchControls()
{
    QToolButton *previous = makeSymbolButton("chevron.up", "Previous match");
    connect(previous, &QToolButton::clicked, m_grid, &DataGridViewController::previousSearchMatch);
    QToolButton *next = makeSymbolButton("chevron.down", "Next match");
    connect(next, &QToolButton::clicked, m_grid, &DataGridViewController::nextSearchMatch);
    m_arrows = { previous, next };
    m_counter->setMinimumWidth(64); // so that the arrows stay under the pointer while the number grows

    auto *controls = new QWidget;
    auto *row = flushRow(controls);
    row->addWidget(m_counter);
    row->addWidget(previous);
    row->addWidget(next);
    return controls;
}

void FindBarView::addShortcuts(QWidget *keyScope)
{
    // The rows may have come from a click in the sidebar, which keeps the keyboard.
    const auto add = [=, this](const QKeySequence &key, auto handler, Qt::ShortcutContext reach = Qt::WindowShortcut) {
        return new QShortcut(key, keyScope, this, handler, reach);
    };
    add(Qt::CTRL | Qt::Key_F, [this] { setOpen(!m_field->hasFocus()); });
    m_shortcutsWhileOpen = {
        add(
            Qt::Key_Escape, [this] { setOpen(false); }, Qt::WidgetWithChildrenShortcut),
        add(Qt::CTRL | Qt::Key_G, [this] { m_grid->nextSearchMatch(); }),
        add(Qt::CTRL | Qt::SHIFT | Qt::Key_G, [this] { m_grid->previousSearchMatch(); }),
    };
    for (QShortcut *shortcut : std::as_const(m_shortcutsWhileOpen))
        shortcut->setEnabled(false);
}

void FindBarView::setOpen(bool isOpen)
{
    if (!parentWidget()->isVisible())
        return;
    for (QShortcut *shortcut : std::as_const(m_shortcutsWhileOpen))
        shortcut->setEnabled(isOpen);
    if (isOpen) {
        show();
        m_field->setFocus();
        m_field->selectAll();
    } else {
        m_field->clear();
        m_grid->setFocus();
        hide();
    }
}

void FindBarView::showMatches(qsizetype total, qsizetype current)
{
    m_counter->setText(total < 1 ? "No matches" : QString("%1 of %2").arg(current).arg(total));
    for (QWidget *arrow : std::as_const(m_arrows))
        arrow->setEnabled(total > 0);
}

// These are the keys that the field has no use for.
void FindBarView::keyPressEvent(QKeyEvent *event)
{
    if (event->key() == Qt::Key_Up)
        m_grid->previousSearchMatch();
    else if (event->key() == Qt::Key_Down)
        m_grid->nextSearchMatch();
    else
        BNThemedView::keyPressEvent(event);
}
