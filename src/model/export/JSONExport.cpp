#include "model/export/ExportStream.h"
#include "model/export/ExportedJSON.h"

#include <cmath>
#include <map>

namespace {

constexpr int rowLevel = 1;
constexpr int cellLevel = 2;

struct Member {
    std::string start;
    int column;
};

/// Sorted by name.
std::vector<Member> membersFor(const QStringList &names)
{
    std::map<QString, int> columnsByName;
    for (int column = 0; column < names.size(); ++column)
        columnsByName[names[column]] = column;
    std::vector<Member> members;
    for (const auto &[name, column] : columnsByName)
        members.push_back({ (members.empty() ? "" : ",") + jsonMemberStart(name.toStdString(), cellLevel), column });
    return members;
}

void appendValue(std::string &out, const DatabaseValue &value)
{
    using enum DatabaseValue::Kind;
    const auto kind = value.kind();
    const std::string bytes
        = kind == data ? value.asData().toBase64().toStdString() : value.description().toStdString();
    if (kind == null)
        out += "null";
    else if (kind == integer || kind == decimal || kind == boolean
             || (kind == double_ && std::isfinite(value.asDouble())))
        out += bytes;
    else if (const auto nested = kind == json ? reformatJSONContainer(bytes, cellLevel) : std::nullopt)
        out += *nested;
    else
        appendJSONString(out, bytes);
}

}

void exportJSON(QIODevice &device, const ExportRequest &request)
{
    ExportStream stream(device, request);
    const std::vector<Member> members = membersFor(stream.distinctColumnNames());
    const std::string rowLine = jsonLineStart(rowLevel);
    std::string &out = stream.text();
    stream.forEachRow([&](qsizetype row, qsizetype position) {
        out.append(position == 0 ? "[" : ",").append(rowLine);
        if (const RowSource *source = request.result.rows->source()) {
            out += source->json(row);
            return;
        }
        out += '{';
        for (const auto &[start, column] : members)
            appendValue(out.append(start), stream.value(row, column));
        out.append(rowLine) += '}';
    });
    out += request.rowCount() > 0 ? "\n]" : "[]";
    stream.finish();
}
