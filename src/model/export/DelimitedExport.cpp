#include "model/export/ExportStream.h"

namespace {

class FieldWriter {
public:
    FieldWriter(std::string &out, const DelimitedOptions &options, bool isOnlyColumn)
        : m_out(out),
          m_nullText(options.nullText.toStdString()),
          m_isOnlyColumn(isOnlyColumn)
    {
        std::fill(m_traits.begin() + 0x80, m_traits.end(), notASCII);
        for (const char byte : { options.separator, '"', '\n', '\r' })
            m_traits[uchar(byte)] = needsQuotes;
    }

    void appendNull() { append(m_nullText, traitsOf(m_nullText) & needsQuotes); }

    void appendText(std::string_view text)
    {
        const int traits = traitsOf(text);
        const bool isQuoted = traits & needsQuotes || wouldBeMisread(text);
        if (traits & notASCII && !QByteArrayView(text.data(), std::ssize(text)).isValidUtf8())
            append(fromUtf8(text).toStdString(), isQuoted);
        else
            append(text, isQuoted);
    }

private:
    enum Trait : uchar { needsQuotes = 1, notASCII = 2 };

    int traitsOf(std::string_view text) const
    {
        int traits = 0;
        for (const char byte : text)
            traits |= m_traits[uchar(byte)];
        return traits;
    }

    /// As NULL; or, alone on its line, as no row at all or as the end of PostgreSQL's COPY.
    bool wouldBeMisread(std::string_view text) const
    {
        return text == m_nullText || (m_isOnlyColumn && (text.empty() || text == "\\."));
    }

    void append(std::string_view text, bool isQuoted)
    {
        if (!isQuoted) {
            m_out += text;
            return;
        }
        m_out += '"';
        for (size_t quote; (quote = text.find('"')) != text.npos; text.remove_prefix(quote + 1))
            m_out.append(text.substr(0, quote + 1)) += '"';
        m_out.append(text) += '"';
    }

    std::string &m_out;
    std::string m_nullText;
    bool m_isOnlyColumn;
    std::array<uchar, 256> m_traits {};
};

}

void exportDelimited(QIODevice &device, const ExportRequest &request, const DelimitedOptions &options)
{
    const ResultRows &rows = *request.result.rows;
    const QList<ColumnInfo> &columns = request.result.columns;
    ExportStream stream(device, request);
    std::string &out = stream.text();
    FieldWriter fields(out, options, columns.size() == 1);

    for (int column = 0; options.includeHeader && column < columns.size(); ++column) {
        if (column > 0)
            out += options.separator;
        fields.appendText(columns[column].name.toStdString());
    }
    stream.forEachRow([&](qsizetype row, qsizetype position) {
        if (position > 0 || options.includeHeader)
            out += "\r\n";
        for (int column = 0; column < rows.columnCount(); ++column) {
            if (column > 0)
                out += options.separator;
            if (const QString *text = stream.wholeText(column))
                fields.appendText(text->toStdString());
            else if (const auto cell = rows.verbatim(row, column);
                     cell && (cell->kind != DatabaseValue::Kind::text || !stream.holdsBytes(column)))
                fields.appendText(cell->text);
            else if (const DatabaseValue value = stream.value(row, column); !value.isNull())
                fields.appendText(wholeText(value).toStdString());
            else
                fields.appendNull();
        }
    });
    stream.finish();
}
