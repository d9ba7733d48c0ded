#include "tablemode/TypedNull.h"

#include "model/result/DatabaseValue.h"

#include <QRegularExpression>

bool hasNoEmptyText(const QString &dataType)
{
    // These are typed as texts too. MySQL may make the date 0000-00-00 of an empty one, and SQLite stores it as it is.
    static const QRegularExpression neverEmpty(
        R"(\A(date|datetime|time|timetz|timestamp|timestamptz|year|interval|money|inet[46]?|cidr|macaddr8?)\b)",
        QRegularExpression::CaseInsensitiveOption);
    return DatabaseValue::parse("0", dataType).kind() != DatabaseValue::Kind::text
        || neverEmpty.match(dataType).hasMatch();
}
