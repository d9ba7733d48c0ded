#include "ai/service/AIChartSpec.h"

#include "platform/json/Json.h"
#include "platform/text/Characters.h"

#include <QRegularExpression>

/// The object with its fence, to the last brace or to the end of a text that has none yet. Empty without one.
static QStringView findObject(const QString &text)
{
    static const QRegularExpression beginning(
        R"regex((?:^|(?<=\s))(?:```\w*\s*)?\{\s*(?:$|"(?:sql|chart)"|"\w*$))regex",
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression closingFence(R"(\G\s*```)");
    const auto found = beginning.match(text);
    if (!found.hasMatch())
        return {};
    const qsizetype brace = text.lastIndexOf('}');
    if (brace < found.capturedEnd())
        return QStringView(text).mid(found.capturedStart());
    const auto fence = closingFence.match(text, brace + 1);
    const qsizetype end = fence.hasMatch() ? fence.capturedEnd() : brace + 1;
    return QStringView(text).mid(found.capturedStart(), end - found.capturedStart());
}

QString AIChartEnvelope::textBeside(const QString &text)
{
    const QStringView object = findObject(text);
    if (object.isEmpty())
        return text;
    const qsizetype start = object.begin() - QStringView(text).begin();
    return (text.first(start).trimmed() + "\n\n" + text.mid(start + object.size()).trimmed()).trimmed();
}

QString AIChartEnvelope::text() const
{
    Json drawing { { "type", chart.type } };
    setOptionalField(drawing, "title", chart.title);
    drawing["xColumn"] = chart.xColumn;
    drawing["yColumn"] = chart.yColumn;
    return jsonBytes({ { "sql", sql }, { "chart", drawing } });
}

std::optional<AIChartEnvelope> AIChartEnvelope::parse(const QString &text)
{
    constexpr int longestTitle = 120;
    const QStringView object = findObject(text);
    const qsizetype start = object.indexOf('{');
    if (start < 0)
        return std::nullopt;
    try {
        const Json json = parseJson(object.mid(start, object.lastIndexOf('}') + 1 - start).toUtf8());
        const Json &chart = json.at("chart");
        const QString sql = json.at("sql").get<QString>().trimmed();
        const QString title = optionalField<QString>(chart, "title").value_or("").trimmed();
        const AIChartSpec spec { chart.at("type").get<ChartType>(),
                                 title.isEmpty() ? std::nullopt : std::optional(title),
                                 chart.at("xColumn").get<QString>().trimmed(),
                                 chart.at("yColumn").get<QString>().trimmed() };
        if (sql.isEmpty() || spec.xColumn.isEmpty() || spec.yColumn.isEmpty() || characterCount(title) > longestTitle)
            return std::nullopt;
        return AIChartEnvelope { sql, spec };
    } catch (const std::exception &) {
        return std::nullopt;
    }
}
