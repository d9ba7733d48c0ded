#include "notebooks/document/StoredRows.h"

#include "model/cell/CellValue.h"
#include "model/export/ExportedJSON.h"
#include "platform/text/NumberText.h"

#include <QIODevice>

using Kind = DatabaseValue::Kind;

void StoredRows::add(Kind kind, std::string_view text)
{
    appendTagged(m_bytes, kind, text);
    m_valueEnds.push_back(m_bytes.size());
}

void StoredRows::add(const DatabaseValue &value)
{
    appendTagged(m_bytes, value);
    m_valueEnds.push_back(m_bytes.size());
}

std::shared_ptr<ResultRows> StoredRows::toResultRows(size_t columnCount) const
{
    const auto rows = ResultRows::create(std::vector(columnCount, ColumnFormat::tagged));
    std::vector<size_t> ends(columnCount);
    size_t first = 0;
    for (const size_t rowEnd : m_rowEnds) {
        const size_t start = first ? m_valueEnds[first - 1] : 0;
        size_t length = 0;
        for (size_t column = 0; column < columnCount; ++column) {
            if (first + column < rowEnd)
                length = m_valueEnds[first + column] - start;
            ends[column] = length;
        }
        rows->appendTaggedRow(std::string_view(m_bytes).substr(start, length), ends);
        first = rowEnd;
    }
    return rows;
}

namespace {

class NotebookJsonReader final : public Json::json_sax_t {
public:
    NotebookJson json;

    bool null() override { return m_rows ? (row().addNull(), true) : place(nullptr); }
    bool boolean(bool truth) override { return m_rows ? addToRow(DatabaseValue::boolean(truth)) : place(truth); }
    bool number_integer(int64_t number) override
    {
        return m_rows ? addToRow(DatabaseValue::integer(number)) : place(number);
    }
    bool number_unsigned(uint64_t number) override
    {
        return std::in_range<int64_t>(number) ? number_integer(int64_t(number))
                                              : number_float(double(number), std::to_string(number));
    }
    bool number_float(double number, const std::string &text) override
    {
        if (!m_rows)
            return place(number);
        std::string digits = text;
        std::ranges::replace(digits, ',', '.'); // the parser hands on the decimal sign of the user's locale
        return isPlainDecimal(digits) ? addToRow(Kind::decimal, digits) : addToRow(DatabaseValue::double_(number));
    }
    bool string(std::string &text) override { return m_rows ? addToRow(Kind::text, text) : place(std::move(text)); }
    bool binary(Json::binary_t &) override { return false; }

    bool start_object(size_t) override { return open(Json::object()); }
    bool key(std::string &key) override
    {
        m_open.back().key = std::move(key);
        return true;
    }
    bool end_object() override { return close(); }

    bool start_array(size_t) override
    {
        if (m_rows && !m_isInRow)
            return m_isInRow = true;
        const bool areRows
            = m_open.size() == 4 && m_open[0].key == "cells" && m_open[2].key == "result" && m_open[3].key == "rows";
        open(Json::array());
        if (areRows)
            m_rows = &(json.rowsByCell[m_open[1].json->size() - 1] = {});
        return true;
    }
    bool end_array() override
    {
        if (std::exchange(m_isInRow, false))
            return m_rows->endRow(), true;
        m_rows = nullptr;
        return close();
    }

    bool parse_error(size_t position, const std::string &, const Json::exception &) override
    {
        throw JsonError(QString("Invalid JSON at byte %1").arg(position));
    }

private:
    struct OpenContainer {
        Json *json;
        /// Of the member that is being read.
        std::string key;
    };

    StoredRows &row() const
    {
        if (!m_isInRow)
            throw JsonError("“rows” is missing or invalid");
        return *m_rows;
    }

    bool addToRow(const auto &...value)
    {
        row().add(value...);
        return true;
    }

    Json &nextPlace()
    {
        if (m_open.empty())
            return json.outline;
        auto &[parent, key] = m_open.back();
        return parent->is_array() ? parent->emplace_back() : (*parent)[key];
    }

    bool place(Json value)
    {
        nextPlace() = std::move(value);
        return true;
    }

    bool open(Json container)
    {
        constexpr size_t deepestNesting = 512;
        if (m_rows)
            throw JsonError("CellValue: unsupported JSON primitive");
        if (m_open.size() == deepestNesting)
            throw JsonError("The JSON is nested too deeply");
        m_open.push_back({ &(nextPlace() = std::move(container)) });
        return true;
    }

    bool close()
    {
        m_open.pop_back();
        return true;
    }

    std::vector<OpenContainer> m_open;
    /// Set while inside a result's rows.
    StoredRows *m_rows = nullptr;
    bool m_isInRow = false;
};

void appendNumber(std::string &out, std::string_view digits)
{
    constexpr size_t mostDigitsThatParsersTake = 300;
    if (digits == "nan")
        out += R"("NaN")";
    else if (digits.ends_with("inf"))
        out += digits.starts_with('-') ? R"("-Infinity")" : R"("Infinity")";
    else if (digits.size() > mostDigitsThatParsersTake)
        appendJSONString(out, digits);
    else
        out += digits;
}

void appendValue(std::string &out, const ResultRows &rows, qsizetype row, int column)
{
    // Other text takes the long way, which mends invalid UTF-8.
    const auto cell = rows.verbatim(row, column);
    if (cell && std::ranges::all_of(cell->text, [](char byte) { return uchar(byte) < 0x80; }))
        return DatabaseValue::isNumber(cell->kind) ? appendNumber(out, cell->text) : appendJSONString(out, cell->text);

    const CellValue value(rows.value(row, column));
    const std::string text = value.displayText().toStdString();
    switch (value.kind()) {
    case CellValue::Kind::null: out += "null"; break;
    case CellValue::Kind::bool_: out += text; break;
    case CellValue::Kind::number: appendNumber(out, text); break;
    case CellValue::Kind::string: appendJSONString(out, text); break;
    }
}

}

NotebookJson parseWithRowsApart(const QByteArray &text)
{
    NotebookJsonReader reader;
    Json::sax_parse(text.begin(), text.end(), &reader);
    return std::move(reader.json);
}

void writeRows(const ResultRows &rows, QIODevice &file)
{
    constexpr size_t pieceSize = 1 << 20;
    constexpr int levelOfRows = 4;
    const std::string rowStart = jsonLineStart(levelOfRows + 1) + '[';
    std::string text;
    for (qsizetype row = 0; row < rows.count(); ++row) {
        text += rowStart;
        for (int column = 0; column < rows.columnCount(); ++column) {
            if (column > 0)
                text += ", ";
            appendValue(text, rows, row, column);
        }
        const bool isLast = row + 1 == rows.count();
        text += isLast ? ']' + jsonLineStart(levelOfRows) : "],";
        if (isLast || text.size() >= pieceSize) {
            file.write(text.data(), qint64(text.size()));
            text.clear();
        }
    }
}
