#include "ai/service/AIChartSpec.h"

#include "platform/json/Json.h"
#include "platform/text/Characters.h"

std::optional<AIChartEnvelope> AIChartEnvelope::parse(const QString &text)
{
    constexpr int longestTitle = 120;
    QString body = text.trimmed();
    if (body.startsWith("```json", Qt::CaseInsensitive) && body.endsWith("```"))
        body = body.chopped(3).mid(7);
    try {
        const Json json = parseJson(body.toUtf8());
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
