#include "model/store/StoredRecords.h"

QString storedDate(Timestamp time)
{
    const CivilTime fields = toCivilTime(time);
    return QString::asprintf("%04d-%02d-%02d %02d:%02d:%02d.%03d", fields.year, fields.month, fields.day, fields.hour,
                             fields.minute, fields.second, fields.microsecond / 1000);
}

Timestamp readDate(const SQLiteStatement &row, int column)
{
    if (const auto time = parseISO8601(row.text(column).replace(' ', 'T') + 'Z'))
        return *time;
    throw unreadableValue(row, column);
}

SQLiteError unreadableValue(const SQLiteStatement &row, int column)
{
    return { SQLITE_MISMATCH, QString("could not read \"%1\" as %2").arg(row.text(column), row.columnName(column)) };
}
