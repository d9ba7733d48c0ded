#pragma once

#include "model/result/QueryResult.h"
#include "platform/RawValue.h"

#include <QIODevice>
#include <functional>
#include <stop_token>

// Results as UTF-8 text. All of this is synchronous and meant for a worker; it streams, so memory stays flat whatever
// the size. It throws FileError when the device fails and UserCancelled after a stop.

enum class ExportFormat { csv, json, sql, tsv };
constexpr auto rawValues(ExportFormat) { return std::array { "CSV", "JSON", "SQL", "TSV" }; }

inline QString fileExtension(ExportFormat format) { return rawValue(format).toLower(); }

struct ExportRequest {
    QueryResult result;
    /// The rows to write, in this order; absent for all of them as they came.
    std::optional<std::vector<quint32>> rowOrder;
    /// For SQL.
    QString tableName = "exported_data";
    std::stop_token stop;
    /// Called on the exporting thread, after about each megabyte and at the end.
    std::function<void(qsizetype rowsWritten)> onProgress;

    qsizetype rowCount() const { return rowOrder ? std::ssize(*rowOrder) : result.rows->count(); }
};

/// The file is replaced only when all is written: after a failure or a stop it is as it was.
void exportToFile(const QString &path, ExportFormat format, const ExportRequest &request);
/// For the clipboard.
QString exportToText(ExportFormat format, const ExportRequest &request);

/// A cell as the delimited formats and "Copy Value" write it: its description, but bytes as PostgreSQL reads them,
/// "\x01abff".
QString wholeText(const DatabaseValue &value);

struct DelimitedOptions {
    char separator = ',';
    bool includeHeader = true;
    QString nullText = "NULL";
};

/// Lines are separated by CR LF. A text that equals `nullText` is quoted, which tells it from NULL.
void exportDelimited(QIODevice &device, const ExportRequest &request, const DelimitedOptions &options = {});
/// An array with one object for each row, indented, the members sorted by name. Rows that have a source are written from
/// it, one to a line.
void exportJSON(QIODevice &device, const ExportRequest &request);
/// In PostgreSQL's dialect, whatever engine gave the result.
void exportSQLInserts(QIODevice &device, const ExportRequest &request, int batchSize = 500);
