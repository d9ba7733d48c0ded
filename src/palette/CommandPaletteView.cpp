#include "palette/CommandPaletteView.h"

#include "palette/CommandPaletteList.h"
#include "platform/waiting/Await.h"
#include "ui/look/BNThemedView.h"
#include "ui/Commands.h"
#include "ui/DigitKeys.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/accessibility/AccessibleContent.h"
#include "ui/controls/Badge.h"
#include "ui/overlays/KeyablePanel.h"

#include <QApplication>
#include <QButtonGroup>
#include <QKeyEvent>
#include <QLineEdit>
#include <QToolButton>

using namespace DesignTokens;

namespace {

using Category = CommandPaletteCategory;

/// With room for the seven recent items.
constexpr QSize panelSize { 600, 448 };

/// Nothing for another key than Ctrl with a digit from 1 to 9.
std::optional<int> positionNamedBy(const QKeyEvent &key)
{
    const std::optional<int> digit = key.modifiers() & Qt::ControlModifier ? digitOf(key) : std::nullopt;
    return digit ? std::optional(*digit - 1) : std::nullopt;
}

QWidget *makeFooter()
{
    auto *footer = new BNThemedView(Color::clear, Qt::TopEdge);
    footer->setFixedHeight(Metric::footer);
    QHBoxLayout *row = flushRow(footer);
    row->setContentsMargins(16, 0, 16, 0);
    for (const Category category : { Category::tables, Category::queries, Category::actions }) {
        row->addWidget(new Label(prefixOf(category), Font::footnoteSemibold(), Color::secondaryLabel));
        row->addWidget(new Label(' ' + rawValue(category).toLower(), Font::footnote(), Color::tertiaryLabel));
        row->addSpacing(16);
    }
    row->addStretch();
    return footer;
}

}

CommandPaletteView::CommandPaletteView(QCoro::Task<QList<CommandPaletteItem>> items, StillSo isSameConnection)
    : m_isSameConnection(std::move(isSameConnection)),
      m_search(new QLineEdit),
      m_chips(new QButtonGroup(this)),
      m_list(new CommandPaletteList(m_controller)),
      m_footer(makeFooter())
{
    setFixedSize(panelSize);
    setFocusProxy(m_search);
    auto *key = new Badge(shortcutText(Command::commandPalette), Color::systemGray);
    QVBoxLayout *column = flushColumn(this);
    column->addWidget(KeyablePanel::makeSearchBar(m_search, "Search tables, queries, actions...", key));
    column->addWidget(makeChips());
    column->addWidget(m_list, 1);
    column->addSpacing(Metric::gap);
    column->addWidget(m_footer);

    m_search->installEventFilter(this);
    connect(m_search, &QLineEdit::textChanged, this, [this](const QString &text) {
        m_controller.setSearchText(text);
        showRanking();
        readPart(m_search);
    });
    connect(m_list, &CommandPaletteList::clicked, this, &CommandPaletteView::run);
    showRanking();
    launch(receive(std::move(items)));
}

QWidget *CommandPaletteView::makeChips()
{
    auto *bar = new BNThemedView(Color::clear, Qt::BottomEdge);
    bar->setFixedHeight(36);
    QHBoxLayout *row = flushRow(bar);
    row->setContentsMargins(Metric::gap, 0, Metric::gap, 1);
    row->setSpacing(4);
    for (const Category category : allCases<Category>()) {
        auto *chip = new QToolButton;
        chip->setText(rawValue(category));
        chip->setFont(Font::captionMedium());
        chip->setFixedHeight(Metric::smallControlHeight);
        chip->setAutoRaise(true);
        chip->setCheckable(true);
        chip->setFocusPolicy(Qt::NoFocus);
        connect(chip, &QToolButton::clicked, this, [this, category] {
            m_search->setText(prefixOf(category));
            m_controller.setSelectedCategory(category);
            showRanking();
        });
        m_chips->addButton(chip, int(category));
        row->addWidget(chip);
    }
    row->addStretch();
    return bar;
}

QCoro::Task<> CommandPaletteView::receive(QCoro::Task<QList<CommandPaletteItem>> items)
{
    m_controller.setItems(co_await awaitFor(this, std::move(items)));
    m_isLoading = false;
    showRanking();
    if (!m_textAfterChoice || !isVisible())
        co_return;
    // Not as keys, which might press a button there.
    QInputMethodEvent text;
    text.setCommitString(*m_textAfterChoice);
    run(0);
    if (QWidget *focus = QApplication::focusWidget())
        QCoreApplication::sendEvent(focus, &text);
}

bool CommandPaletteView::eventFilter(QObject *, QEvent *event)
{
    // Else the menu would take these keys, for its tabs or, once the choice is made, for what was there before.
    if (event->type() == QEvent::ShortcutOverride
        && (m_textAfterChoice || positionNamedBy(*static_cast<QKeyEvent *>(event)))) {
        event->accept();
        return true;
    }
    return event->type() == QEvent::KeyPress && pressKey(*static_cast<QKeyEvent *>(event));
}

/// Nothing changes the choice any more. Only Escape takes it back.
void CommandPaletteView::choose()
{
    m_textAfterChoice.emplace();
    m_search->setReadOnly(true);
    for (QAbstractButton *chip : m_chips->buttons())
        chip->setEnabled(false);
}

bool CommandPaletteView::pressKey(const QKeyEvent &key)
{
    if (m_textAfterChoice && key.key() != Qt::Key_Escape) {
        if (!key.text().isEmpty() && key.text().front().isPrint())
            *m_textAfterChoice += key.text();
        return true;
    }
    if (const std::optional<int> position = positionNamedBy(key)) {
        if (*position < m_controller.count())
            run(*position);
        return true;
    }
    switch (key.key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
        m_controller.moveSelection(key.key() == Qt::Key_Up ? -1 : 1);
        m_list->showSelection();
        if (m_controller.count())
            readPart(m_list, m_controller.selectedIndex());
        break;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        if (m_isLoading)
            choose();
        else
            run(m_controller.selectedIndex());
        break;
    case Qt::Key_Escape: emit dismissed(); break;
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
        stepCategory(key.key() == Qt::Key_Backtab || key.modifiers() & Qt::ShiftModifier ? -1 : 1);
        break;
    default: return false;
    }
    return true;
}

void CommandPaletteView::stepCategory(int by)
{
    const int count = int(allCases<Category>().size());
    m_controller.setSelectedCategory(Category((int(m_controller.selectedCategory()) + by + count) % count));
    showRanking();
}

void CommandPaletteView::showRanking()
{
    m_chips->button(int(m_controller.selectedCategory()))->setChecked(true);
    m_footer->setVisible(m_controller.searchText().isEmpty());
    m_list->reload();
}

void CommandPaletteView::run(int position)
{
    emit dismissed();
    if (position < m_controller.count() && m_controller.itemAt(position).isOfConnection && !m_isSameConnection())
        emit outdated();
    else
        m_controller.runItem(position);
}
