#include "tablemode/TypedDate.h"

#include <QDate>
#include <QRegularExpression>
#include <set>

/// The dates that one or another reader finds in a text such as "1/2/24", with the year written first.
static QStringList readingsOfDate(const QString &text)
{
    static const QRegularExpression form(R"(\A\s*(\d\d?)[-/. ](\d\d?)[-/. ](\d\d\d\d|\d\d?)(?!\d))");
    const QRegularExpressionMatch parts = form.match(text);
    const auto number = [&parts](int part) { return parts.captured(part).toInt(); };
    const auto year = [&](int part) { return number(part) < 100 ? 2000 + number(part) : number(part); };
    std::set<QDate> dates { QDate(year(3), number(2), number(1)), QDate(year(3), number(1), number(2)) };
    if (number(3) < 100)
        dates.insert(QDate(year(1), number(2), number(3)));
    QStringList readings;
    for (const QDate &date : dates) {
        if (parts.hasMatch() && date.isValid())
            readings.append(date.toString(Qt::ISODate));
    }
    return readings;
}

std::optional<QString> whyUnclearDate(const QString &text, const QString &dataType)
{
    const bool hasDate = dataType.startsWith("date") || dataType.startsWith("timestamp");
    const QStringList dates = hasDate ? readingsOfDate(text) : QStringList();
    if (dates.size() < 2)
        return std::nullopt;
    return '"' + text + "\" can be read in more than one way. Write " + dates.join(" or ") + '.';
}
