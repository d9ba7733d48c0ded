#include "ai/service/AIChartSpec.h"

#include "platform/json/Json.h"
#include "platform/text/Characters.h"

#include <QRegularExpression>

/// Behind the brace that closes the object, or the end of the text.
static qsizetype endOfObject(QStringView text, qsizetype start)
{
    int depth = 0;
    bool isInString = false;
    for (qsizetype index = start; index < text.size(); ++index) {
        const QChar c = text[index];
        if (c == '"')
            isInString = !isInString;
        else if (c == '\\')
            ++index;
        else if (!isInString)
            depth += (c == '{') - (c == '}');
        if (depth == 0)
            return index + 1;
    }
    return text.size();
}

/// The object with its fence. Empty without one.
static QStringView findObject(const QString &text)
{
    static const QRegularExpression beginning(
        R"regex((?:^|(?<=\s))(?:```\w*\s*)?\{\s*(?:$|"(?:sql|chart)"|"\w*$)|```json\s*$)regex",
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression closingFence(R"(\G\s*```)");
    const auto found = beginning.match(text);
    if (!found.hasMatch())
        return {};
    const qsizetype start = found.capturedStart();
    const qsizetype brace = text.indexOf('{', start);
    const qsizetype end = brace < 0 ? text.size() : endOfObject(text, brace);
    const auto fence = closingFence.match(text, end);
    return QStringView(text).mid(start, (fence.hasMatch() ? fence.capturedEnd() : end) - start);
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
