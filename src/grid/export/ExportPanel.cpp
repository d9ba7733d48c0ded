#include "grid/export/ExportPanel.h"

#include "ui/controls/SegmentedPicker.h"

#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListView>

ExportPanel::ExportPanel(QWidget *window) : SavePanel(window, "Export Results"), m_rows(new QLabel)
{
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
    grid->addWidget(m_rows, row, 1, Qt::AlignRight);
    findChild<QLineEdit *>("fileNameEdit")->setText("export");
    followFormat();
}

void ExportPanel::showCount(const QString &rows) { m_rows->setText(rows); }

ExportFormat ExportPanel::format() const { return ExportFormat(m_formats->currentIndex()); }

void ExportPanel::followFormat()
{
    auto *field = findChild<QLineEdit *>("fileNameEdit");
    QString name = field->text();
    if (const QString ending = '.' + defaultSuffix(); name.endsWith(ending, Qt::CaseInsensitive))
        name.chop(ending.size());
    const QString extension = fileExtension(format());
    setFileType(rawValue(format()), extension);
    // A file that is selected in the list would win over the name in the field.
    findChild<QListView *>("listView")->clearSelection();
    // selectFile leaves the field alone while it has the focus.
    field->setText(withExtension(name, { extension }));
}
