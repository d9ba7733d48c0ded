#pragma once

#include "model/result/DatabaseValue.h"

/// A value of a result as notebooks keep it and the chat shows it: one of JSON's four scalars. A number is held as its
/// digits, so that none of them is lost.
class CellValue {
public:
    enum class Kind { null, string, number, bool_ };

    CellValue() = default;
    /// Dates become ISO 8601 text, bytes Base64.
    explicit CellValue(const DatabaseValue &value);

    Kind kind() const { return m_kind; }
    /// "NULL", "true", "19.90"; a floating-point number as "3", "2.5", "1e+20", "nan" or "-inf".
    const QString &displayText() const { return m_text; }

    bool operator==(const CellValue &) const = default;

private:
    Kind m_kind = Kind::null;
    QString m_text = QStringLiteral("NULL");
};
