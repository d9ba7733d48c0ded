#include "grid/sorting/SortValue.h"

#include "grid/ASCIICase.h"
#include "platform/text/NumberText.h"

#include <QLocale>
#include <QStringList>
#include <bit>
#include <cmath>

using Kind = DatabaseValue::Kind;
using Rank = SortValue::Rank;

namespace {

constexpr quint64 signBit = 1ULL << 63;
/// A double tells all numbers of so many digits apart.
constexpr size_t safeDigits = 15;

/// Bits that order as the numbers do, with NaN after all.
quint64 orderedBits(double number)
{
    if (std::isnan(number))
        return ~0ULL;
    const auto bits = std::bit_cast<quint64>(number == 0 ? 0.0 : number);
    return bits & signBit ? ~bits : bits | signBit;
}

quint64 firstBytes(std::string_view bytes, bool foldsCase)
{
    quint64 prefix = 0;
    for (size_t place = 0; place < sizeof prefix; ++place) {
        const unsigned char byte = place < bytes.size() ? bytes[place] : 0;
        prefix = prefix << 8 | (foldsCase ? foldedASCII(byte) : byte);
    }
    return prefix;
}

std::weak_ordering compareFolded(std::string_view left, std::string_view right)
{
    const size_t shared = std::min(left.size(), right.size());
    size_t place = 0;
    while (place + 8 <= shared && std::memcmp(&left[place], &right[place], 8) == 0)
        place += 8;
    for (; place < shared; ++place) {
        if (const auto order = foldedASCII(left[place]) <=> foldedASCII(right[place]); order != 0)
            return order;
    }
    return left.size() <=> right.size();
}

/// For two numbers of one sign, written without exponent or leading zeros.
std::weak_ordering compareDecimals(std::string_view left, std::string_view right)
{
    const auto magnitude = [](std::string_view text) {
        const size_t point = std::min(text.find('.'), text.size());
        const std::string_view fraction = text.substr(point);
        return std::tuple(point, text.substr(0, point), fraction.substr(0, fraction.find_last_not_of(".0") + 1));
    };
    return left.starts_with('-') ? magnitude(right) <=> magnitude(left) : magnitude(left) <=> magnitude(right);
}

}

void skipSharedBeginning(std::span<SortValue> values)
{
    constexpr size_t longestSkip = 256; // keeps this walk short for texts of megabytes
    std::optional<std::string_view> shared;
    for (const SortValue &value : values) {
        if (value.rank != Rank::text)
            continue;
        const std::string_view text = shared.value_or(value.whole.substr(0, longestSkip));
        shared = { text.begin(), std::ranges::mismatch(text, value.whole).in1 };
        if (shared->empty())
            return;
    }
    for (SortValue &value : values) {
        if (value.rank == Rank::text) {
            value.whole.remove_prefix(shared->size());
            value.prefix = firstBytes(value.whole, true);
        }
    }
}

SortValueReader::SortValueReader(const ResultRows &rows, const ColumnInfo &column)
    : m_rows(&rows),
      m_column(column.position),
      m_textsAreNumbers(QStringList { "numeric", "decimal", "bigint" }.contains(column.dataType.section('(', 0, 0),
                                                                                Qt::CaseInsensitive))
{
}

SortValue SortValueReader::read(quint32 row)
{
    if (const auto measure = m_rows->format(m_column).magnitude; measure && !m_rows->isNull(row, m_column)) {
        if (const auto magnitude = measure(m_rows->bytes(row, m_column)))
            return { orderedBits(*magnitude), {}, row, Rank::number };
    }
    const auto cell = m_rows->verbatim(row, m_column);
    if (cell && cell->kind != Kind::date && cell->kind != Kind::boolean)
        return ofText(row, cell->kind, cell->text);

    const DatabaseValue value = m_rows->value(row, m_column);
    switch (value.kind()) {
    case Kind::null: return { 0, {}, row, Rank::null };
    case Kind::double_: return { orderedBits(value.asDouble()), {}, row, Rank::number };
    case Kind::boolean: return { value.asBoolean(), {}, row, Rank::boolean };
    case Kind::date: return { quint64(value.asDate().time_since_epoch().count()) ^ signBit, {}, row, Rank::date };
    case Kind::data: {
        // However an engine spells bytes, its spelling orders as they do, and it needs no copy.
        const QByteArray &bytes = value.asData();
        return { firstBytes({ bytes.begin(), bytes.end() }, false), m_rows->bytes(row, m_column), row, Rank::data };
    }
    default: return ofText(row, value.kind(), m_decoded.emplace_back(value.description().toStdString()));
    }
}

SortValue SortValueReader::ofText(quint32 row, Kind kind, std::string_view text) const
{
    if (DatabaseValue::isNumber(kind) || m_textsAreNumbers) {
        const auto integer = parseInteger(text);
        if (const auto number = integer ? std::optional(double(*integer)) : parseDouble(text)) {
            const bool mayBeRounded = kind != Kind::double_ && text.size() > safeDigits;
            return { orderedBits(*number), mayBeRounded ? text : std::string_view(), row, Rank::number };
        }
    }
    return { firstBytes(text, true), text, row, Rank::text };
}

std::weak_ordering SortValue::compareWhole(const SortValue &other) const
{
    if (rank == Rank::text)
        return compareFolded(whole, other.whole);
    if (rank == Rank::data)
        return whole <=> other.whole;

    const auto digits = [](const SortValue &value) {
        if (!value.whole.empty())
            return std::string(value.whole);
        const auto number = std::bit_cast<double>(value.prefix & signBit ? value.prefix ^ signBit : ~value.prefix);
        return QString::number(number, 'f', QLocale::FloatingPointShortest).toStdString();
    };
    return compareDecimals(digits(*this), digits(other));
}
