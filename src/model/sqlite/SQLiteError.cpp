#include "model/sqlite/SQLiteError.h"

static QString describe(int extendedCode, const QString &detail, const QString &statement)
{
    QString text = "SQLite error " + QString::number(extendedCode);
    if (!detail.isEmpty())
        text += ": " + detail;
    constexpr qsizetype longestQuote = 1000; // a statement that does not parse comes with the rest of its script
    if (!statement.isEmpty())
        text += " - while executing `" + statement.left(longestQuote) + (statement.size() > longestQuote ? "…`" : "`");
    return text;
}

SQLiteError::SQLiteError(int extendedCode, const QString &detail, const QString &statement)
    : Error(describe(extendedCode, detail, statement.trimmed())),
      m_extendedCode(extendedCode)
{
}
