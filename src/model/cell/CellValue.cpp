/*
 * Turns a database value into a kind and its text; what is neither null, a number nor a truth
 * value becomes a string.
 */
#include "model/cell/CellValue.h"

#include "platform/text/NumberText.h"

#include <cmath>

static QString floatingPointText(double number)
{
    // The range is tested before the cast, which is undefined for a double that qint64 cannot
    // hold. 2^63 itself is already too large, so 1e20 and the infinities go to doubleText, as does
    // NaN, which equals nothing.
    const bool isInteger = std::trunc(number) == number && number >= -0x1p63 && number < 0x1p63;
    return isInteger ? QString::number(qint64(number)) : doubleText(number);
}

CellValue::CellValue(const DatabaseValue &value)
{
    const auto set = [this](Kind kind, QString text) {
        m_kind = kind;
        m_text = std::move(text);
    };
    switch (value.kind()) {
    // Keeps the members' defaults: the null kind and its text.
    case DatabaseValue::Kind::null: break;
    case DatabaseValue::Kind::decimal:
    case DatabaseValue::Kind::integer: set(Kind::number, value.description()); break;
    case DatabaseValue::Kind::double_: set(Kind::number, floatingPointText(value.asDouble())); break;
    case DatabaseValue::Kind::boolean: set(Kind::bool_, value.description()); break;
    case DatabaseValue::Kind::data: set(Kind::string, QString::fromLatin1(value.asData().toBase64())); break;
    case DatabaseValue::Kind::text:
    case DatabaseValue::Kind::date:
    case DatabaseValue::Kind::json:
    case DatabaseValue::Kind::uuid:
    case DatabaseValue::Kind::array: set(Kind::string, value.description()); break;
    }
}
