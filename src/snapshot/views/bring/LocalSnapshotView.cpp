#include "snapshot/views/bring/LocalSnapshotView.h"

#include "platform/waiting/Await.h"
#include "platform/text/CountText.h"
#include "snapshot/views/SheetParts.h"
#include "snapshot/views/bring/BoxParts.h"
#include "snapshot/views/bring/DestinationBox.h"
#include "snapshot/views/bring/PlanBoxes.h"
#include "snapshot/views/bring/RunScreens.h"
#include "ui/FocusOrder.h"
#include "ui/Layouts.h"

#include <QApplication>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QTimer>

using namespace DesignTokens;
using Stage = LocalSnapshotViewModel::Stage;

static constexpr auto sheetTitle = "Bring to Local";
static constexpr auto planningText = "Analyzing related data…";
static constexpr int boxSpacing = 16;

LocalSnapshotView::LocalSnapshotView(ConnectionManager &connections, const Connection &source, const SnapshotRoot &root,
                                     QWidget *window)
    : Sheet({}, window),
      m_model(connections, source, root)
{
    setWindowTitle(sheetTitle);
    setFixedSize(760, 680);
    addTitleControl(makeSheetHeading("arrow.down.to.line", sheetTitle,
                                     "Reproduce this row locally with the related data it needs."));
    content()->addWidget(m_review = makeReview());
    content()->addWidget(m_progress = makeProgressScreen(m_model));
    addButtons();

    connect(&m_model, &LocalSnapshotViewModel::changed, this, &LocalSnapshotView::refresh);
    connect(&m_model, &LocalSnapshotViewModel::planChanged, this, &LocalSnapshotView::showPlan);
    connect(&m_model, &LocalSnapshotViewModel::didOpenDestination, this, &QDialog::accept);
    refresh();
}

void LocalSnapshotView::open()
{
    Sheet::open();
    launch(m_model.prepare());
}

void LocalSnapshotView::reject()
{
    if (m_model.isBusy())
        m_model.cancel();
    else if (!m_hasJustCancelled)
        Sheet::reject();
}

bool LocalSnapshotView::event(QEvent *event)
{
    if (event->type() == QEvent::WindowActivate)
        m_model.checkObstaclesAgain();
    return Sheet::event(event);
}

/// The controls of a plan are made after the buttons below them.
bool LocalSnapshotView::focusNextPrevChild(bool next)
{
    if (keepFocusFromWandering())
        return true;
    const bool hasMoved = moveFocusInLayoutOrder(this, next);
    if (hasMoved)
        scrollArea()->ensureWidgetVisible(focusWidget());
    return hasMoved;
}

QWidget *LocalSnapshotView::makeReview()
{
    m_planningRow = makeSpinnerRow(
        makeTitleWithNote(new Label(planningText, Font::bodyMedium()),
                          new Label("Brindle is finding the rows required to reproduce this record safely.",
                                    Font::caption(), Color::secondaryLabel)));
    m_planningRow->layout()->setContentsMargins(15, 4, 0, 4);
    m_planningRow->layout()->setSpacing(13);
    m_planBoxes = new QWidget;

    auto *review = new QWidget;
    QVBoxLayout *column = flushColumn(review);
    column->setContentsMargins(0, Metric::gap, 0, Metric::gap);
    column->setSpacing(boxSpacing);
    m_banner = new ErrorCallout(review); // it scrolls with the rest: a long one would leave no room for that
    for (QWidget *part :
         QWidgetList { m_banner, makeSourceRowBox(m_model), new DestinationBox(m_model), m_planningRow, m_planBoxes })
        column->addWidget(part);
    column->addStretch();
    return review;
}

void LocalSnapshotView::addButtons()
{
    m_planningNote = makeSpinnerRow(new Label(planningText, Font::body(), Color::secondaryLabel));
    m_leave = addButton({});
    m_proceed = addButton({});
    m_reviewNote = new ElidedLabel({}, Font::small(), Color::secondaryLabel);
    auto *notes = new QWidget;
    stackFlush(notes, { m_planningNote, m_reviewNote });
    addSideNote(notes);
    connect(m_leave, &QPushButton::clicked, this, &LocalSnapshotView::reject);
    connect(m_proceed, &QPushButton::clicked, this,
            [this] { m_model.needsPlanning() ? m_model.startPlanning() : m_model.startRun(); });
}

void LocalSnapshotView::showPlan()
{
    auto *boxes = new QWidget;
    stackFlush(boxes, { makeRelatedDataBox(m_model), makePrivacyBox(m_model) });
    boxes->layout()->setSpacing(boxSpacing);
    delete m_review->layout()->replaceWidget(m_planBoxes, boxes);
    delete std::exchange(m_planBoxes, boxes);
}

void LocalSnapshotView::refresh()
{
    const Stage stage = m_model.stage();
    const bool isNewScreen = m_shownStage != stage;
    if (isNewScreen && m_shownStage == Stage::cancelling) {
        // The second of two quick presses was meant for the run too, and must neither close the review nor start anew.
        m_hasJustCancelled = true;
        QTimer::singleShot(QApplication::doubleClickInterval(), this, [this] {
            m_hasJustCancelled = false;
            refresh();
            turnKeyboardToScreen();
        });
    }
    m_shownStage = stage;
    const bool isInProgress = stage == Stage::running || stage == Stage::cancelling;
    const bool isComplete = stage == Stage::completed || stage == Stage::openingDestination;

    if (m_model.errorMessage() && m_banner->isHidden())
        scrollArea()->verticalScrollBar()->setValue(0);
    m_banner->setError(stage == Stage::ready ? "Couldn't analyze this row" : "Couldn't create the snapshot",
                       m_model.errorMessage());
    m_review->setVisible(!isInProgress && !isComplete);
    m_planningRow->setVisible(stage == Stage::planning);
    m_planningNote->setVisible(stage == Stage::planning);
    m_planBoxes->setVisible(stage == Stage::planned);
    m_progress->setVisible(isInProgress);

    // Those fields may lie below the edge.
    const bool isRefused = stage == Stage::planned && !m_model.plan()->canBeCopied();
    const auto unresolved
        = stage == Stage::planned ? m_model.privacy().unresolvedCandidates() : QList<SensitiveColumnCandidate>();
    if (isRefused)
        m_reviewNote->setText("Cannot be copied. See “Related data”.");
    else if (!unresolved.isEmpty()) // the last one left is hard to find among a hundred
        m_reviewNote->setText("Choose a privacy rule for " + counted(unresolved.size(), "field")
                              + ". Next: " + unresolved.first().id.description());
    m_reviewNote->setVisible(isRefused || !unresolved.isEmpty());

    m_leave->setText(stage == Stage::cancelling ? "Cancelling…" : m_model.isBusy() ? "Cancel" : "Close");
    m_leave->setEnabled(stage != Stage::cancelling);
    const bool mayProceed = m_model.needsPlanning() || stage == Stage::planned;
    m_proceed->setText(m_model.needsPlanning() ? "Try Again" : "Create Local Snapshot");
    m_proceed->setEnabled(m_model.needsPlanning() || m_model.canRun());
    m_proceed->setVisible(!isComplete); // else "Cancel" would come under a pointer that means the other, or the reverse
    m_proceed->setDefault(mayProceed && !m_hasJustCancelled);

    if (isComplete && !m_completion)
        content()->addWidget(m_completion = makeCompletionScreen(m_model));
    if (m_completion)
        m_completion->setVisible(isComplete);
    if (isNewScreen)
        QMetaObject::invokeMethod(this, &LocalSnapshotView::turnKeyboardToScreen, Qt::QueuedConnection);
}

/// Once all parts show it. Who is busy with a choice that is still there goes on.
void LocalSnapshotView::turnKeyboardToScreen()
{
    if (!m_review->isVisible() || !m_review->isAncestorOf(focusWidget()))
        focusMainButton();
}
