#pragma once

#include "inspectors/CellInspector.h"
#include "notebooks/CellRunner.h"
#include "notebooks/cells/NotebookCellView.h"

class DataGridViewController;
class NotebookChartView;
class QueryTextView;
class Spinner;
class TypingAssistant;

/// A SQL or MongoDB cell: below its editor the status of its last run, and a card with the rows and their chart, or with
/// the error.
class NotebookQueryCellView final : public NotebookCellView {
    Q_OBJECT
public:
    explicit NotebookQueryCellView(const NotebookCell &cell);

    CellType type() const { return m_type; }
    QueryTextView &textView() const;
    TypingAssistant &typingAssistant() const { return *m_assistant; }

    /// The cell's text is not looked at.
    void setState(const NotebookCell &cell, const CellRunState &run);

signals:
    void runRequested();
    void stopRequested();
    void chartChosen(const std::optional<ChartConfig> &chart);

protected:
    void updateStateIcon() override;

private:
    std::optional<QString> shownError() const;
    void updateStatusLabel();
    void showRows(const CellResult *result, const QString &source);
    void showChart(const CellResult *result);
    void showChartPicker();

    CellType m_type;
    TypingAssistant *m_assistant;
    Spinner *m_spinner;
    QToolButton *m_chartButton;
    Label *m_statusLabel;
    Card *m_resultCard;
    Label *m_errorLabel;
    // Null while there is nothing for them to show.
    DataGridViewController *m_grid = nullptr;
    NotebookChartView *m_chartView = nullptr;
    /// Made when it is first needed.
    std::optional<CellInspector> m_inspector;

    std::optional<CellResult> m_result;
    QString m_countsText;
    std::optional<ChartConfig> m_chart;
    CellRunState m_run;
    /// What the result is of, where the editor shows another text by now.
    QString m_runName;
};
