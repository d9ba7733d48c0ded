#include "tablemode/TypedDate.h"

#include "model/editing/WrittenMoment.h"

std::optional<QString> whyUnclearDate(const QString &text, const QString &dataType)
{
    const bool hasDate = dataType.startsWith("date") || dataType.startsWith("timestamp");
    const QList<QDate> readings = hasDate ? WrittenMoment(text).dates : QList<QDate>();
    if (readings.size() < 2)
        return std::nullopt;
    QStringList dates;
    for (const QDate &date : readings)
        dates.append(date.toString(Qt::ISODate));
    dates.sort();
    return '"' + text + "\" can be read in more than one way. Write " + dates.join(" or ") + '.';
}
