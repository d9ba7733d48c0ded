/*
 * Shows the open row of a RowEditors object as a column of fields between a header and two bars at
 * the bottom. rowChanged leads to showRow, which fills or rebuilds the fields, and stateChanged to
 * showState, which updates the buttons, the fields' states and the failure banner. Typed text goes
 * straight to the current editor, whose signal then comes back through showState. Saving is only
 * requested by signal. Fields are created in batches as the user scrolls, so m_fields may cover
 * just the first of m_columns.
 */
#include "tablemode/row/RowDetailPanel.h"

#include "tablemode/row/RowEditors.h"
#include "tablemode/row/RowFieldView.h"
#include "platform/waiting/Await.h"
#include "ui/Commands.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/feedback/InsetErrorBanner.h"
#include "ui/overlays/Alerts.h"

#include <QApplication>
#include <QBoxLayout>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QToolButton>

using namespace DesignTokens;

// Returns the layout and not the bar, so that callers can fill it. They get the bar itself from
// parentWidget(), and the panel's layout takes it over.
static QHBoxLayout *makeBar(Qt::Edge hairline)
{
    auto *bar = new BNThemedView(Color::windowBackground, hairline);
    bar->setMinimumHeight(Metric::footer);
    auto *row = new QHBoxLayout(bar);
    row->setContentsMargins(12, 3, Metric::gap, 3);
    row->setSpacing(Metric::gap);
    return row;
}

RowDetailPanel::RowDetailPanel(RowEditors *rows, QWidget *parent)
    : BNThemedView(Color::controlBackground, Qt::LeftEdge, parent),
      m_rows(rows),
      m_rowName(new ElidedLabel({}, Font::caption(), Color::secondaryLabel))
{
    setFixedWidth(widest);
    auto *layout = flushColumn(this);
    layout->addWidget(makeHeader());
    layout->addWidget(makeFieldList(), 1);
    layout->addWidget(makeBringToLocalBar());
    layout->addWidget(makeNotice());

    connect(rows, &RowEditors::rowChanged, this, &RowDetailPanel::showRow);
    connect(rows, &RowEditors::stateChanged, this, &RowDetailPanel::showState);
    // The timer repeats: while a popup is open it just fires again an interval later, and it stops
    // at the first time without one. By then the row may have been closed, hence the look at
    // current().
    connect(&m_doubleClickWait, &QTimer::timeout, this, [this] {
        if (QApplication::activePopupWidget())
            return;
        m_doubleClickWait.stop();
        setVisible(m_rows->current());
    });
    hide();
}

QWidget *RowDetailPanel::makeHeader()
{
    m_save = makeSmallButton("Save");
    m_save->setDefault(true);
    m_save->setToolTip(withShortcut("Save", Command::save));
    m_save->setFocusPolicy(Qt::TabFocus); // after a refusal the caret is still where it was
    connect(m_save, &QPushButton::clicked, this, &RowDetailPanel::saveRequested);
    m_close = makeSymbolButton("xmark.circle.fill", "Close row");
    connect(m_close, &QToolButton::clicked, this, [this] { launch(closeRow()); });

    QHBoxLayout *row = makeBar(Qt::BottomEdge);
    row->addWidget(new Label("Row Detail", Font::bodySemibold()));
    row->addWidget(m_rowName, 1);
    row->addWidget(m_save);
    row->addWidget(m_close);
    return row->parentWidget();
}

// The question leaves time for the row to be saved, closed or replaced. QPointer notices a deleted
// editor, and the row is compared with the current one again before discard(), which would
// otherwise hit whatever is open by then.
QCoro::Task<> RowDetailPanel::closeRow()
{
    const QPointer<RowEditor> row = m_rows->current();
    const StillSo isStillSo
        = [=, this] { return row && row == m_rows->current() && row->holdsChanges() && !row->isSaving(); };
    // Without changes at stake the left side is true and no question appears. The name is
    // therefore read only from a row that exists.
    const bool mayDiscard = !isStillSo()
        || co_await awaitFor(this,
                             confirmDestructive(this, "Discard the changes to the row " + row->draft().name() + '?',
                                                "They have not been saved.", "Discard", isStillSo));
    if (mayDiscard && row && row == m_rows->current())
        m_rows->discard();
}

QWidget *RowDetailPanel::makeFieldList()
{
    auto *list = new BNThemedView(Color::controlBackground);
    m_fieldList = flushColumn(list);
    // The stretch stays last, since addFields inserts each field at its column's index, and keeps
    // a short list at the top.
    m_fieldList->addStretch(1);

    m_scrollArea = new QScrollArea;
    m_scrollArea->setFrameShape(QFrame::NoFrame);
    m_scrollArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_scrollArea->setFocusPolicy(Qt::NoFocus);
    m_scrollArea->setWidgetResizable(true);
    m_scrollArea->setWidget(list);
    connect(m_scrollArea->verticalScrollBar(), &QScrollBar::valueChanged, this, &RowDetailPanel::addFieldsNearView);
    // A child of the scroll area but in no layout, so the banner lies over the fields and does not
    // push them down.
    m_failure = new InsetErrorBanner(m_scrollArea);
    return m_scrollArea;
}

QWidget *RowDetailPanel::makeBringToLocalBar()
{
    auto *button = new QPushButton(symbol("arrow.down.to.line"), "Bring to Local…");
    button->setProperty("small", true);
    button->setToolTip("Create a local snapshot from this row and its related data");
    connect(button, &QPushButton::clicked, this, &RowDetailPanel::bringToLocalRequested);

    QHBoxLayout *row = makeBar(Qt::TopEdge);
    row->addWidget(button, 0, Qt::AlignLeft);
    return m_bringToLocalBar = row->parentWidget();
}

QWidget *RowDetailPanel::makeNotice()
{
    m_noticeText = new Label({}, Font::caption(), Color::tertiaryLabel);
    m_noticeText->setWordWrap(true);

    QHBoxLayout *row = makeBar(Qt::TopEdge);
    row->addWidget(new SymbolView("info.circle", Color::tertiaryLabel, 12));
    row->addWidget(m_noticeText, 1);
    return m_notice = row->parentWidget();
}

void RowDetailPanel::setOffersBringToLocal(bool offers) { m_bringToLocalBar->setVisible(offers); }

void RowDetailPanel::pressSave()
{
    // showState shows the button only while the row holds changes, so its visibility doubles as
    // the condition for the shortcut and the Return key.
    if (m_save->isVisible())
        emit saveRequested();
}

void RowDetailPanel::waitForDoubleClick()
{
    // While the timer runs, showRow fills the fields but leaves the panel hidden; the timeout
    // shows it. A panel that is already open has nothing to wait for.
    if (isHidden())
        m_doubleClickWait.start(QApplication::doubleClickInterval());
}

void RowDetailPanel::showRow()
{
    // Forgetting the shown failure lets the next showState bring up the banner again if this row
    // has one, even with the same words.
    m_shownFailure.clear();
    m_failure->hide();
    if (!m_rows->current()) {
        // Has to be asked before hide(), which takes the focus away from the fields.
        if (isAncestorOf(window()->focusWidget()))
            emit focusReleased();
        return hide();
    }
    const RowDraft &draft = m_rows->current()->draft();
    // With the same table and columns the fields are kept and only get new values, which also
    // leaves the focus and the scroll position alone.
    if (draft.table() != m_table || draft.columns() != m_columns) {
        const auto focused = std::ranges::find_if(
            m_fields, [this](const RowFieldView *field) { return field->isAncestorOf(window()->focusWidget()); });
        const QString focusedName = focused == m_fields.end() ? QString() : (*focused)->name();
        // m_fields is emptied first, because addFields starts at its size. The focused column was
        // noted by name, since the field itself is gone now; it gets the focus back only if it is
        // among the first batch of the new fields.
        qDeleteAll(std::exchange(m_fields, {}));
        m_table = draft.table();
        m_columns = draft.columns();
        addFields();
        if (const auto same = std::ranges::find(m_fields, focusedName, &RowFieldView::name); same != m_fields.end())
            (*same)->setFocus();
    } else {
        for (RowFieldView *field : std::as_const(m_fields))
            field->showValue(draft);
    }
    m_rowName->setText(draft.name());
    const std::optional<QString> whyNotEditable = draft.whyNotEditable();
    m_noticeText->setText(whyNotEditable.value_or(""));
    m_notice->setVisible(whyNotEditable.has_value());
    setVisible(!m_doubleClickWait.isActive());
}

void RowDetailPanel::showState()
{
    const RowEditor *row = m_rows->current();
    if (!row)
        return;
    for (RowFieldView *field : std::as_const(m_fields))
        field->setState(row->draft());
    m_save->setVisible(row->holdsChanges());
    // Keeps closeRow, and with it discard(), from being started by the button during a save.
    m_close->setEnabled(!row->isSaving());
    // Once dismissed it stays away, though each key brings a new state.
    if (std::exchange(m_shownFailure, row->failure()) == row->failure())
        return;
    if (m_shownFailure.isEmpty())
        return m_failure->hide();
    m_failure->showError(m_shownFailure);
    // So that the last fields can be scrolled out from under it. The room stays, or they would move when it goes.
    m_fieldList->setContentsMargins(0, 0, 0, std::max(m_fieldList->contentsMargins().bottom(), m_failure->height()));
}

void RowDetailPanel::addFieldsNearView()
{
    const QScrollBar *bar = m_scrollArea->verticalScrollBar();
    // Goes on only within one page of the end: with a maximum of 1000 and a page step of 300, from
    // a value of 700 on.
    if (!m_rows->current() || m_fields.size() == m_columns.size() || bar->value() + bar->pageStep() < bar->maximum())
        return;
    addFields();
    // The new fields have only their values so far; this gives them their state.
    showState();
}

// Needs an open row. Each call continues where the last one ended: 150 columns come as 60, 120 and
// then 150 fields.
void RowDetailPanel::addFields()
{
    constexpr int moreThanAScreenHolds = 60;
    const qsizetype end = std::min(m_fields.size() + moreThanAScreenHolds, m_columns.size());
    for (int column = int(m_fields.size()); column < end; ++column) {
        auto *field = new RowFieldView(m_rows->current()->draft(), column);
        // Asks for the current editor at each edit and does not capture it, because the field
        // outlives the row for which it was made.
        connect(field, &RowFieldView::edited, this,
                [=, this](const QString &text) { m_rows->current()->setText(column, text); });
        connect(field, &RowFieldView::returnPressed, this, &RowDetailPanel::pressSave);
        connect(field, &RowFieldView::followRequested, this, [=, this] { emit followRequested(column); });
        m_fieldList->insertWidget(column, field);
        m_fields.append(field);
    }
}
