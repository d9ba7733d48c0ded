#include "grid/export/ResultExporter.h"

#include "grid/BackgroundWork.h"
#include "grid/DataGridModel.h"
#include "grid/export/ExportPanel.h"
#include "grid/export/FileManager.h"
#include "platform/text/CountText.h"
#include "ui/feedback/ToastManager.h"
#include "ui/overlays/Alerts.h"

#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>

ExportRequest ResultExporter::Rows::request(WorkProgress &progress) const
{
    ExportRequest request { .result = result, .rowOrder = order.rows(), .stop = progress.stop };
    request.onProgress
        = [&progress, total = request.rowCount()](qsizetype written) { progress.fraction = double(written) / total; };
    return request;
}

QString ResultExporter::Rows::countText() const
{
    const qsizetype count = result.rows->count();
    if (total == unknownRowCount)
        return "the first " + counted(count, "row");
    return total.value_or(0) > count ? groupedDigits(count) + " of " + counted(*total, "row") : counted(count, "row");
}

ResultExporter::ResultExporter(const DataGridModel *model, QWidget *grid)
    : QObject(grid),
      m_model(model),
      m_grid(grid),
      m_copying(new BackgroundWork("Copying…", grid)),
      m_toasts(new ToastManager(grid))
{
}

void ResultExporter::setTotalRows(std::optional<qint64> total)
{
    m_totalRows = total;
    emit totalRowsChanged();
}

const std::optional<QueryResult> &ResultExporter::result() const
{
    return m_foundRows && m_model->result() ? m_foundRows : m_model->result();
}

std::optional<ResultExporter::Rows> ResultExporter::shownRows() const
{
    if (!result() || result()->rows->count() == 0)
        return std::nullopt;
    return Rows { *result(), m_model->order(), m_totalRows };
}

void ResultExporter::showPanel(bool isOfOneTable)
{
    const auto shown = shownRows();
    if (!shown)
        return;
    auto *panel = new ExportPanel(m_grid);
    const auto rows = std::make_shared<Rows>(*shown);
    const auto follow = [=, this] {
        if (result() && (isOfOneTable || result()->rows == rows->result.rows))
            *rows = Rows { *result(), m_model->order(), m_totalRows };
        panel->showCount(rows->countText());
    };
    follow();
    connect(m_model, &DataGridModel::contentChanged, panel, follow);
    connect(this, &ResultExporter::totalRowsChanged, panel, follow);
    connect(panel, &QFileDialog::fileSelected, this,
            [=, this](const QString &path) { launch(writeFile(*rows, panel->format(), path)); });
    panel->open();
}

QCoro::Task<> ResultExporter::writeFile(Rows rows, ExportFormat format, QString path)
{
    // A line of its own, so that a second export does not stop the first.
    const QString name = QFileInfo(path).fileName();
    auto *work = new BackgroundWork("Exporting to " + name + "…", m_grid);
    const auto write = [rows, format, path](WorkProgress &progress) {
        exportToFile(path, format, rows.request(progress));
        return path;
    };
    ++m_filesInWork;
    try {
        if (co_await awaitFor(this, work->run(write))) {
            m_toasts->show("Exported " + rows.countText(), name);
            showInFileManager(path);
        }
    } catch (const std::exception &error) {
        showAlert(m_grid, "Export failed", errorMessage(error));
    }
    --m_filesInWork;
    work->deleteLater();
}

void ResultExporter::copy(ExportFormat format)
{
    if (const auto rows = shownRows())
        launch(copyRows(*rows, format));
}

QCoro::Task<> ResultExporter::copyRows(Rows rows, ExportFormat format)
{
    const auto write = [rows, format](WorkProgress &progress) { return exportToText(format, rows.request(progress)); };
    try {
        if (const auto text = co_await awaitFor(this, m_copying->run(write))) {
            QGuiApplication::clipboard()->setText(*text);
            m_toasts->show("Copied " + rows.countText() + " as " + rawValue(format));
        }
    } catch (const std::exception &error) {
        showAlert(m_grid, "Copy failed", errorMessage(error));
    }
}

void ResultExporter::copyValue(qsizetype row, int column)
{
    m_copying->stop();
    const RowSource *source = m_model->result() ? m_model->result()->rows->source() : nullptr;
    const auto wholeTexts = source ? source->wholeTexts(row) : std::map<int, QString>();
    const auto whole = wholeTexts.find(column);
    QGuiApplication::clipboard()->setText(whole == wholeTexts.end() ? wholeText(m_model->value(row, column))
                                                                    : whole->second);
}
