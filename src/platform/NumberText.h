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

/// For NUMERIC and DECIMAL: the double only if its text names the very same number, so that no digit is lost.
std::optional<double> parseExactDouble(std::string_view text);
