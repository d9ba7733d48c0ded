#include "model/sqlite/SQLiteError.h"

static QString describe(int extendedCode, const QString &detail, const QString &statement)
{
    QString text = "SQLite error " + QString::number(extendedCode);
    if (!detail.isEmpty())
        text += ": " + detail;
    if (!statement.isEmpty())
        text += " - while executing `" + statement + '`';
    return text;
}

SQLiteError::SQLiteError(int extendedCode, const QString &detail, const QString &statement)
    : Error(describe(extendedCode, detail, statement.trimmed())),
      m_extendedCode(extendedCode)
{
}
