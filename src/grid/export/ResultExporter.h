#pragma once

#include "grid/sorting/RowOrder.h"
#include "model/export/ResultExport.h"

#include <QCoroTask>
#include <QObject>

class BackgroundWork;
class DataGridModel;
class ToastManager;

/// Takes what a grid shows to a file or the clipboard: the loaded rows in the order shown, without pending edits.
/// Does nothing while there are no rows.
class ResultExporter final : public QObject {
    Q_OBJECT
public:
    ResultExporter(const DataGridModel *model, QWidget *grid);

    // See `DataGridViewController`.
    void setFoundRows(const QueryResult &rows) { m_foundRows = rows; }
    void setTotalRows(std::optional<qint64> total);

    /// What is saved is what stands behind the panel: the rows of one table also once a sort or a page has arrived that was
    /// still being fetched. Elsewhere other rows are those of another query, and only the order is followed.
    void showPanel(bool isOfOneTable);
    void copy(ExportFormat format);
    void copyValue(qsizetype row, int column);

    bool isWritingFile() const { return m_filesInWork > 0; }

signals:
    void totalRowsChanged();

private:
    /// The rows of one moment; the grid may show others before they are written.
    struct Rows {
        QueryResult result;
        RowOrder order;
        std::optional<qint64> total;

        ExportRequest request(WorkProgress &progress) const;
        /// "200 of 449 rows", "the first 200 rows".
        QString countText() const;
    };

    /// Null while nothing is shown.
    const std::optional<QueryResult> &result() const;
    std::optional<Rows> shownRows() const;
    QCoro::Task<> writeFile(Rows rows, ExportFormat format, QString path);
    QCoro::Task<> copyRows(Rows rows, ExportFormat format);

    const DataGridModel *m_model;
    QWidget *m_grid;
    BackgroundWork *m_copying;
    ToastManager *m_toasts;
    std::optional<QueryResult> m_foundRows;
    std::optional<qint64> m_totalRows;
    int m_filesInWork = 0;
};
