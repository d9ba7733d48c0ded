#include "drift/views/DriftTexts.h"

#include "platform/text/CountText.h"
#include "ui/look/DesignTokens.h"

static QString tableSentence(DriftStatus status)
{
    switch (status) {
    case DriftStatus::missingInDB: return "This table is defined in your code but doesn't exist in your database yet";
    case DriftStatus::missingInCode: return "This table exists in your database but not in your code";
    case DriftStatus::different: return "This table has different definitions in your code and your database";
    }
}

QString monospacedHTML(const QString &text)
{
    const QFont font = DesignTokens::Font::monoSmall();
    return QString(R"(<span style="font-family: '%1'; font-size: %2px; white-space: pre-wrap">%3</span>)")
        .arg(font.families().join("', '"), QString::number(font.pixelSize()), text.toHtmlEscaped());
}

QString differenceSentenceHTML(const DriftItem &item)
{
    QString subject = monospacedHTML(item.objectName);
    switch (item.objectType) {
    case DriftObjectType::table: return tableSentence(item.status);
    case DriftObjectType::column: subject.prepend("Column "); break;
    case DriftObjectType::index: subject.prepend("Index "); break;
    case DriftObjectType::foreignKey: subject.prepend("Foreign key "); break;
    }
    switch (item.status) {
    case DriftStatus::missingInDB: return subject + " exists in your code but not in your database";
    case DriftStatus::missingInCode: return subject + " exists in your database but not in your code";
    case DriftStatus::different:
        const bool isKey = item.objectType == DriftObjectType::foreignKey;
        return subject + (isKey ? " points to " : " is ") + monospacedHTML(item.ormValue.value_or("unknown"))
            + " in your code but " + (isKey ? "to " : "") + monospacedHTML(item.dbValue.value_or("unknown"))
            + " in your database";
    }
}

QString definitionText(const DriftItem &item)
{
    if (item.status == DriftStatus::different)
        return {};
    // A project's source files do not tell all that a foreign key has.
    return item.ormValue.value_or(item.dbValue.value_or(""))
        .simplified()
        .replace("→ .", "→ ")
        .remove("() ON DELETE ON UPDATE");
}

QString differenceSummary(const QList<DriftItem> &items)
{
    if (items.isEmpty() || items.first().objectType != DriftObjectType::table)
        return counted(items.size(), "difference");
    return items.first().status == DriftStatus::missingInDB ? "not in your database" : "not in your code";
}

QString directionLabel(DriftDirection direction)
{
    switch (direction) {
    case DriftDirection::codeAhead: return "Code ahead";
    case DriftDirection::dbAhead: return "Database ahead";
    case DriftDirection::diverged: return "Both changed";
    }
}
