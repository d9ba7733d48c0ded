#include "platform/text/NumberText.h"

#include <QRegularExpression>
#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

/// Takes one sign off the front; true for "-".
bool takeSign(std::string_view &text)
{
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+'))
        text.remove_prefix(1);
    return isNegative;
}

bool isHexadecimal(std::string_view digits) { return digits.starts_with("0x") || digits.starts_with("0X"); }

struct Decimal {
    bool isNegative = false;
    /// Without zeros at either end; none for 0.
    QString digits;
    qint64 exponent = 0;

    bool operator==(const Decimal &) const = default;
};

Decimal decimalOf(const QString &number)
{
    static const QRegularExpression form(R"(\A([+-]?)0*([0-9]*)\.?([0-9]*)(?:[eE]([+-]?[0-9]+))?\z)");
    const QRegularExpressionMatch parts = form.match(number);
    Decimal decimal { parts.captured(1) == "-", parts.captured(2) + parts.captured(3),
                      parts.captured(4).toLongLong() - parts.capturedLength(3) };
    for (; decimal.digits.endsWith('0'); decimal.digits.chop(1))
        ++decimal.exponent;
    while (decimal.digits.startsWith('0'))
        decimal.digits.remove(0, 1);
    return decimal.digits.isEmpty() ? Decimal() : decimal;
}

bool isDigits(std::string_view text)
{
    return !text.empty() && std::ranges::all_of(text, [](char digit) { return digit >= '0' && digit <= '9'; });
}

}

QString doubleText(double number)
{
    if (std::isnan(number))
        return QStringLiteral("nan");
    const double size = std::abs(number);
    const bool isPlain = size == 0 || (size >= 1e-4 && size < 1e16);
    char text[40];
    char *end = std::to_chars(text, std::end(text), number,
                              isPlain ? std::chars_format::fixed : std::chars_format::scientific)
                    .ptr;
    if (isPlain && std::find(text, end, '.') == end)
        end = std::copy_n(".0", 2, end);
    return QString::fromLatin1(text, end - text);
}

std::optional<qint64> parseInteger(std::string_view text)
{
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    qint64 number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    if (error != std::errc() || end != text.end())
        return std::nullopt;
    return number;
}

std::optional<double> parseDouble(std::string_view text)
{
    const bool isNegative = takeSign(text);
    const auto format = isHexadecimal(text) ? std::chars_format::hex : std::chars_format::general;
    if (format == std::chars_format::hex)
        text.remove_prefix(2);
    double number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number, format);
    if (error != std::errc() || end != text.end() || text.starts_with('-'))
        return std::nullopt;
    return isNegative ? -number : number;
}

std::optional<double> parseWrittenNumber(const QString &text)
{
    if (const auto number = parseDouble(text.toStdString()))
        return number;
    static const QRegularExpression written(
        R"(\A([-(]?)\s?\p{Sc}?\s?(-?)(\d{1,3}([., '’\x{a0}\x{202f}])\d{3}(?:\4\d{3})*|\d+)(?:[.,](\d+))?\s?\p{Sc}?\)?\z)");
    static const QRegularExpression noDigits(R"(\D)");
    const auto match = written.match(text);
    if (!match.hasMatch())
        return std::nullopt;
    const bool isNegative = !match.captured(1).isEmpty() || !match.captured(2).isEmpty();
    const QString number = match.captured(3).remove(noDigits) + '.' + match.captured(5);
    return parseDouble((isNegative ? '-' + number : number).toStdString());
}

bool isNumberInSQL(const QString &text)
{
    static const QRegularExpression number(R"(\A[+-]?([0-9]+\.?[0-9]*|\.[0-9]+)([eE][+-]?[0-9]+)?\z)");
    return number.match(text).hasMatch();
}

bool isSameNumber(const QString &left, const QString &right)
{
    return left == right || (isNumberInSQL(left) && isNumberInSQL(right) && decimalOf(left) == decimalOf(right));
}

bool isPlainDecimal(std::string_view text)
{
    text.remove_prefix(text.starts_with('-'));
    const size_t point = text.find('.');
    const std::string_view whole = text.substr(0, point);
    return isDigits(whole) && (whole.size() == 1 || whole[0] != '0')
        && (point == text.npos || isDigits(text.substr(point + 1)));
}
