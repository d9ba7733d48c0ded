#include "grid/ExportPanel.h"

#include "platform/Await.h"
#include "ui/Alerts.h"
#include "ui/SegmentedPicker.h"

#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListView>

ExportPanel::ExportPanel(QWidget *window) : QFileDialog(window, "Export Results")
{
    // A native dialog has no place for the formats.
    setOption(DontUseNativeDialog);
    setOption(DontConfirmOverwrite); // its own question would run an event loop inside the program's
    setAcceptMode(AcceptSave);
    setAttribute(Qt::WA_DeleteOnClose);
    selectFile("export");

    QStringList names;
    for (const ExportFormat format : allCases<ExportFormat>())
        names.append(rawValue(format));
    m_formats = new SegmentedPicker(names);
    m_formats->setAccessibleName("Format");
    connect(m_formats, &SegmentedPicker::picked, this, &ExportPanel::followFormat);

    auto *grid = static_cast<QGridLayout *>(layout());
    const int row = grid->rowCount();
    grid->addWidget(new QLabel("Format:"), row, 0);
    grid->addWidget(m_formats, row, 1, Qt::AlignLeft);
}

ExportFormat ExportPanel::format() const { return ExportFormat(m_formats->currentIndex()); }

void ExportPanel::accept()
{
    if (const QFileInfo file(selectedFiles().value(0)); file.exists() && !file.isDir())
        launch(acceptIfReplacing(file.fileName()));
    else
        QFileDialog::accept();
}

QCoro::Task<> ExportPanel::acceptIfReplacing(QString name)
{
    const QString explanation = "A file of this name already exists. What it holds now will be lost.";
    if (co_await awaitFor(this, confirmDestructive(this, "Replace “" + name + "”?", explanation, "Replace")))
        QFileDialog::accept();
}

void ExportPanel::followFormat()
{
    const QString extension = fileExtension(format());
    setNameFilter(QString("%1 files (*.%2)").arg(rawValue(format()), extension));
    setDefaultSuffix(extension);
    // A file that is selected in the list would win over the name in the field.
    findChild<QListView *>("listView")->clearSelection();
    // selectFile leaves the field alone while it has the focus.
    findChild<QLineEdit *>("fileNameEdit")->setText("export." + extension);
}
