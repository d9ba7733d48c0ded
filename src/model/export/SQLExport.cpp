#include "model/editing/SQLMutationBuilder.h"
#include "model/export/ExportStream.h"

void exportSQLInserts(QIODevice &device, const ExportRequest &request, int batchSize)
{
    const SQLMutationBuilder builder(DatabaseType::postgresql);
    ExportStream stream(device, request);
    QStringList names;
    for (const QString &name : stream.distinctColumnNames())
        names.append(builder.quoteIdentifier(name));
    const std::string insert
        = ("INSERT INTO " + builder.quoteIdentifier(request.tableName) + " (" + names.join(", ") + ")\nVALUES\n")
              .toStdString();

    const ResultRows &rows = *request.result.rows;
    std::string &out = stream.text();
    stream.forEachRow([&](qsizetype row, qsizetype position) {
        const bool startsBatch = position % batchSize == 0;
        if (position > 0)
            out += startsBatch ? ";\n\n" : ",\n";
        if (startsBatch)
            out += insert;
        out += "  (";
        for (int column = 0; column < rows.columnCount(); ++column) {
            if (column > 0)
                out += ", ";
            out += builder.literal(stream.value(row, column), request.result.columns[column].dataType).toStdString();
        }
        out += ')';
    });
    out += request.rowCount() > 0 ? ";" : "-- No data to export";
    stream.finish();
}
