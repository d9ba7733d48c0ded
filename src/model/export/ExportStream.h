#pragma once

#include "model/export/ResultExport.h"

#include <string>

/// What the writers of all formats share: the walk over the rows, and the way to the device in pieces, between which
/// progress is told and a stop is heard.
class ExportStream {
public:
    ExportStream(QIODevice &device, const ExportRequest &request)
        : m_device(device),
          m_request(request),
          m_holdsBytes(request.result.rows->columnCount())
    {
    }

    /// For formats in which a name tells the columns apart: the second "id" becomes "id_2".
    QStringList distinctColumnNames() const;

    /// A cell for the formats that can hold bytes. In a column of bytes the apparent texts are written as bytes too, unless
    /// all of it reads as text.
    DatabaseValue value(qsizetype row, int column);
    /// Whether `value` turns the texts of the column into bytes.
    bool holdsBytes(int column);
    /// Of a cell in the current row that the table cuts short; otherwise null.
    const QString *wholeText(int column) const
    {
        const auto found = m_wholeTexts.find(column);
        return found == m_wholeTexts.end() ? nullptr : &found->second;
    }

    /// The text that is not written yet, to be appended to.
    std::string &text() { return m_text; }

    /// Calls `appendRow(row, position)` with each row's index in the result and its position in the export.
    template <typename AppendRow> void forEachRow(AppendRow appendRow)
    {
        const qsizetype count = m_request.rowCount();
        for (qsizetype position = 0; position < count; ++position) {
            if (m_text.size() >= pieceSize)
                flush(position);
            const qsizetype row = m_request.rowOrder ? (*m_request.rowOrder)[position] : position;
            if (const RowSource *source = m_request.result.rows->source())
                m_wholeTexts = source->wholeTexts(row);
            appendRow(row, position);
        }
    }

    void finish() { flush(m_request.rowCount()); }

private:
    static constexpr size_t pieceSize = 1 << 20;

    bool findBytes(int column) const;
    void flush(qsizetype rowsWritten);

    QIODevice &m_device;
    const ExportRequest &m_request;
    std::string m_text;
    std::map<int, QString> m_wholeTexts;
    /// By column; found out when its first text is written.
    std::vector<std::optional<bool>> m_holdsBytes;
};
