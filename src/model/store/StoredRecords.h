#pragma once

#include "model/sqlite/SQLiteStatement.h"
#include "platform/RawValue.h"
#include "platform/Timestamp.h"

// How the stores write records into history.db and read them back. What cannot be read throws SQLiteError.

/// "2024-05-01 12:30:00.250" in UTC, which sorts as text in the order of time.
QString storedDate(Timestamp time);
Timestamp readDate(const SQLiteStatement &row, int column);

SQLiteError unreadableValue(const SQLiteStatement &row, int column);

template <HasRawValues Enum> Enum readEnum(const SQLiteStatement &row, int column)
{
    if (const auto value = fromRawValue<Enum>(row.text(column)))
        return *value;
    throw unreadableValue(row, column);
}

template <typename Record> QList<Record> readAll(SQLiteStatement rows, Record (*readRecord)(const SQLiteStatement &))
{
    QList<Record> records;
    while (rows.step())
        records.append(readRecord(rows));
    return records;
}
