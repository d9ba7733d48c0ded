#include "notebooks/cells/NotebookQueryCellView.h"

#include "editor/completion/TypingAssistant.h"
#include "editor/text/QueryTextView.h"
#include "grid/DataGridViewController.h"
#include "grid/export/ResultCommands.h"
#include "notebooks/NotebookKeys.h"
#include "notebooks/cells/NotebookChartPickerView.h"
#include "platform/text/Characters.h"
#include "platform/text/TimeText.h"
#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/UpdateWhileShown.h"
#include "ui/chart/NotebookChartView.h"
#include "ui/controls/Card.h"
#include "ui/feedback/Spinner.h"
#include "ui/overlays/Popover.h"
#include "ui/controls/MessageLabel.h"
#include "ui/controls/SecondClick.h"

#include <QToolButton>

using namespace DesignTokens;

static constexpr int gridHeight = 200;

static EditorLanguage languageOf(CellType type)
{
    return type == CellType::sql ? EditorLanguage::sql : EditorLanguage::mongoShell;
}

NotebookQueryCellView::NotebookQueryCellView(const NotebookCell &cell)
    : NotebookCellView(cell, new QueryTextView(languageOf(cell.type))),
      m_type(cell.type),
      m_assistant(new TypingAssistant(&textView(), languageOf(cell.type))),
      m_spinner(new Spinner(Metric::icon, Color::accent)),
      m_chartButton(addToolButton("chart.bar", "Configure chart")),
      m_statusLabel(new ElidedLabel({}, Font::caption(), Color::tertiaryLabel)),
      m_resultCard(makeCard()),
      m_errorLabel(new MessageLabel(Font::monoSmall(), Color::systemRed))
{
    textView().setHint(QString(m_type == CellType::sql ? "-- Write SQL · %1 Run" : "// Write mongo shell · %1 Run")
                           .arg(shortcutText(NotebookKey::run)));

    m_spinner->setAttribute(Qt::WA_TransparentForMouseEvents);
    flushRow(stateIcon())->addWidget(m_spinner, 0, Qt::AlignCenter);
    connect(stateIcon(), &QToolButton::clicked, this,
            [this] { emit m_run.isRunning ? stopRequested() : runRequested(); });
    connect(m_chartButton, &QToolButton::clicked, this, &NotebookQueryCellView::showChartPicker);

    m_statusLabel->setObjectName("cellStatus");
    m_statusLabel->setContentsMargins(2, 0, 2, 0);
    m_statusLabel->setFixedHeight(Metric::footer);
    addBelowCard(m_statusLabel);

    m_errorLabel->setObjectName("cellError");
    m_errorLabel->setContentsMargins(12, 16, 12, 16);
    QVBoxLayout *results = flushColumn(m_resultCard);
    results->setContentsMargins(4, 4, 4, 4); // clear of the round corners
    results->addWidget(m_errorLabel);
    addBelowCard(m_resultCard);
    handleCopyCommands(this);
    updateWhileShown(this, [this] { updateStatusLabel(); }); // it says how long ago the run was
}

QueryTextView &NotebookQueryCellView::textView() const { return *static_cast<QueryTextView *>(editorTextView()); }

void NotebookQueryCellView::setState(const NotebookCell &cell, const CellRunState &run)
{
    const bool isNewResult = std::exchange(m_result, cell.result) != cell.result;
    const bool isNewChart = std::exchange(m_chart, cell.chart) != cell.chart;
    setMeansStop(stateIcon(), run.isRunning);
    m_run = run;
    if (run.ranSource.isEmpty()) // it ran before the notebook was opened
        m_runName = cell.isStale() ? "of an earlier text" : "";
    else
        m_runName = run.ranSource != cell.source ? "“" + beginningOf(run.ranSource) + "”" : "";
    if (isNewResult && m_result)
        m_countsText = cell.countsText();

    const auto error = shownError();
    // A run that was refused has changed nothing, so the rows of the one before stay.
    const CellResult *table = m_result && !m_result->error && !m_result->columns.isEmpty() ? &*m_result : nullptr;
    if (isNewResult)
        showRows(table, cell.source);
    if (isNewResult && table)
        m_grid->setTotalRows(cell.isCutByEngine() ? std::optional(unknownRowCount) : std::nullopt);
    if (isNewResult || isNewChart)
        showChart(table);
    m_errorLabel->setText(errorExcerpt(error.value_or("")));
    m_errorLabel->setVisible(error.has_value());
    m_resultCard->setVisible(table || error);
    m_resultCard->layout()->activate(); // the cell's height is asked for before the next events
    m_chartButton->setEnabled(table);
    updateStatusLabel();
    updateStateIcon();
}

void NotebookQueryCellView::updateStateIcon()
{
    const DynamicColor tint = isFocused() ? Color::accent : Color::tertiaryLabel;
    const auto show = [this](const QIcon &icon, const QString &name) {
        stateIcon()->setIcon(icon);
        stateIcon()->setAccessibleName(name);
    };
    if (m_run.isRunning)
        show({}, "Stop");
    else if (shownError())
        show(symbol("exclamationmark.circle.fill", Color::systemRed), "Error");
    else if (m_result && m_run.executionOrder > 0)
        show(symbol("checkmark", tint), "Done");
    else
        show(symbol("play.fill", tint), "Run");
    stateIcon()->setToolTip(m_run.isRunning ? "Stop" : "Run cell (" + shortcutText(NotebookKey::runAndAdvance) + ')');
    m_spinner->setVisible(m_run.isRunning);
}

std::optional<QString> NotebookQueryCellView::shownError() const
{
    return m_run.refusal || !m_result ? m_run.refusal : m_result->error;
}

void NotebookQueryCellView::updateStatusLabel()
{
    QStringList parts;
    if (!m_run.delay.isEmpty()) {
        parts << m_run.delay;
    } else if (m_result && !(m_run.refusal && m_result->error)) {
        if (m_run.executionOrder > 0)
            parts << '#' + QString::number(m_run.executionOrder);
        if (!m_runName.isEmpty())
            parts << m_runName;
        if (!m_result->error)
            parts << m_countsText << QString::number(m_result->duration) + " ms";
        parts << relativeTimeText(m_result->executedAt, RelativeStyle::abbreviated);
        if (m_result->connection)
            parts << *m_result->connection;
    }
    m_statusLabel->setText(parts.join(" · "));
    m_statusLabel->setVisible(m_result || m_run.refusal || !parts.isEmpty());
}

void NotebookQueryCellView::showRows(const CellResult *result, const QString &source)
{
    if (!result && !m_grid)
        return;
    if (!result) {
        handOverKeyboard(m_grid, [this] { return editorTextView(); });
        // It may still be exporting its rows.
        m_grid->clear();
        return m_grid->hide();
    }
    if (!m_grid) {
        m_grid = new DataGridViewController;
        m_grid->setShowsStickyHeader(false);
        m_grid->setFixedHeight(gridHeight);
        if (m_type == CellType::sql) {
            m_grid->onCellInspect = [this](qsizetype row, int column) {
                if (!m_inspector)
                    m_inspector.emplace(JSONInspectorSurface::notebookSQLCell);
                return m_inspector->inspect(*m_grid->queryResult(), { row, column }, m_grid,
                                            m_grid->cellRect(row, column));
            };
        }
        m_resultCard->layout()->addWidget(m_grid);
    }
    m_grid->show();
    m_grid->showResult(result->toQueryResult(), source);
}

void NotebookQueryCellView::showChart(const CellResult *result)
{
    delete std::exchange(m_chartView, nullptr);
    if (!result || !m_chart)
        return;
    m_chartView = new NotebookChartView(*m_chart, *result);
    m_resultCard->layout()->addWidget(m_chartView);
    m_chartView->show();
}

void NotebookQueryCellView::showChartPicker()
{
    takeKeyboard(); // so that the button stays when the pointer leaves
    auto *picker = new NotebookChartPickerView(*m_result, m_chart);
    auto *popover = new Popover(picker, Popover::Kind::Arrow, this);
    connect(popover, &Popover::closed, popover, &QObject::deleteLater);
    connect(picker, &NotebookChartPickerView::applied, this, [this, popover](const std::optional<ChartConfig> &chart) {
        popover->hide();
        emit chartChosen(chart);
    });
    popover->showAt(m_chartButton, m_chartButton->rect());
    picker->setFocus();
}
