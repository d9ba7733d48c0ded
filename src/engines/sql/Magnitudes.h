#pragma once

#include <optional>
#include <string_view>

/// For `ColumnFormat::magnitude`: numbers that sort as the server sorts the values that these texts stand for. They
/// give nothing for a text in another form.
namespace Magnitudes {

/// "-$1,000.00" or "(1.000,00 €)", in the smallest coin: all amounts of a result have the same number of decimals.
std::optional<double> ofMoney(std::string_view text);
/// "1 year 2 mons -3 days +04:05:06.5", "90 minutes" or just "-100:20:30", in microseconds. A month counts 30 days.
std::optional<double> ofDuration(std::string_view text);
/// A date with an optional time, offset and "BC", or "infinity"; in microseconds since 1970.
std::optional<double> ofMoment(std::string_view text);

}
