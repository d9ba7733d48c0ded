#include "model/export/ExportStream.h"

#include "platform/files/Files.h"
#include "platform/waiting/Stopping.h"

QStringList ExportStream::distinctColumnNames() const
{
    const QueryResult &result = m_request.result;
    QStringList names;
    for (const ColumnInfo &column : result.columns) {
        QString name = column.name;
        for (int number = 2; names.contains(name) || (name != column.name && result.columnIndex(name)); ++number)
            name = column.name + '_' + QString::number(number);
        names.append(name);
    }
    return names;
}

DatabaseValue ExportStream::value(qsizetype row, int column)
{
    if (const QString *text = wholeText(column))
        return DatabaseValue::text(*text);
    DatabaseValue value = m_request.result.value(row, column);
    const bool isText = value.kind() == DatabaseValue::Kind::text;
    return isText && holdsBytes(column) ? DatabaseValue::data(value.asText().toUtf8()) : value;
}

bool ExportStream::holdsBytes(int column)
{
    if (!m_holdsBytes[column])
        m_holdsBytes[column] = findBytes(column);
    return *m_holdsBytes[column];
}

bool ExportStream::findBytes(int column) const
{
    const ResultRows &rows = *m_request.result.rows;
    if (!rows.format(column).showsBytesAsText)
        return false;
    for (qsizetype row = 0; row < rows.count() && !m_request.stop.stop_requested(); ++row) {
        if (!rows.verbatim(row, column) && rows.value(row, column).kind() == DatabaseValue::Kind::data)
            return true;
    }
    return false;
}

void ExportStream::flush(qsizetype rowsWritten)
{
    throwIfStopped(m_request.stop);
    if (m_device.write(m_text.data(), std::ssize(m_text)) != std::ssize(m_text))
        throw FileError("Could not write the export: " + m_device.errorString());
    m_text.clear();
    if (m_request.onProgress)
        m_request.onProgress(rowsWritten);
}
