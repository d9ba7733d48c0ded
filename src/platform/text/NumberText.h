#pragma once

#include <QString>
#include <optional>
#include <string_view>

// Numbers as text, whatever the user's locale.

/// The shortest text that reads back as the same number: "3.0", "0.1", "1e-05", "1e+16", "nan", "-inf".
QString doubleText(double number);

/// An optional sign and digits, nothing else, within 64 bits.
std::optional<qint64> parseInteger(std::string_view text);

/// Decimal or hexadecimal floating point, "inf", "infinity" or "nan"; all of the text and no white space.
std::optional<double> parseDouble(std::string_view text);

/// What people read as a number too: "$3,094.78", "1.234,56 €", "(12.50)", with digits in groups of three.
std::optional<double> parseWrittenNumber(const QString &text);

/// What SQL reads as a number: "+7", ".5", "1e3".
bool isNumberInSQL(const QString &text);

/// Whether two texts that SQL reads as numbers stand for the same one, to the last digit: "12.50" and "1.25e1".
bool isSameNumber(const QString &left, const QString &right);

/// An optional "-", digits without needless zeros in front, and an optional fraction: what SQL and JSON both read as
/// an exact number.
bool isPlainDecimal(std::string_view text);
