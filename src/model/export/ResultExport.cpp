#include "model/export/ResultExport.h"

#include "platform/files/Files.h"

#include <QBuffer>

static void exportTo(QIODevice &device, ExportFormat format, const ExportRequest &request)
{
    switch (format) {
    case ExportFormat::csv: return exportDelimited(device, request);
    case ExportFormat::json: return exportJSON(device, request);
    case ExportFormat::sql: return exportSQLInserts(device, request);
    case ExportFormat::tsv: return exportDelimited(device, request, { .separator = '\t' });
    }
}

void exportToFile(const QString &path, ExportFormat format, const ExportRequest &request)
{
    writeFileAtomically(path, [&](QFileDevice &file) { exportTo(file, format, request); });
}

QString wholeText(const DatabaseValue &value)
{
    return value.kind() == DatabaseValue::Kind::data ? "\\x" + QString::fromLatin1(value.asData().toHex())
                                                     : value.description();
}

QString exportToText(ExportFormat format, const ExportRequest &request)
{
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    exportTo(buffer, format, request);
    return fromUtf8({ buffer.data().begin(), buffer.data().end() });
}
