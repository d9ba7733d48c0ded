#include "tablemode/CellEditInfo.h"

#include "model/editing/PendingChanges.h"
#include "platform/text/NumberText.h"
#include "tablemode/TypedNull.h"

CellEditInfo CellEditInfo::of(const PendingChanges &changes, qsizetype row, int column, DatabaseType databaseType)
{
    const ColumnInfo &loaded = changes.columns()[column];
    CellEditInfo info { .row = row,
                        .column = column,
                        .columnName = loaded.name,
                        .dataType = loaded.dataType,
                        .currentValue = changes.value(row, column).value_or(DatabaseValue()) };
    if (databaseType != DatabaseType::sqlite)
        info.reportedType = loaded.dataType;
    if (const ColumnDefinition *definition = changes.tableInfo().column(loaded.name)) {
        info.dataType = definition->dataType;
        info.isNullable = definition->isNullable;
        info.isUntyped = definition->underlyingDataType == "ANY";
        info.isSetByDatabase = definition->valueClause.value_or("").startsWith("GENERATED ALWAYS");
        // An array of an enumeration has labels too, but is not one of them.
        if (definition->underlyingDataType != "ARRAY")
            info.enumValues = definition->enumValues.value_or(QStringList());
    }
    return info;
}

CellEditInfo::Editor CellEditInfo::editor() const
{
    if (isSetByDatabase || currentValue.kind() == DatabaseValue::Kind::data)
        return Editor::text;
    if (const QString type = dataType.toLower(); type == "boolean" || type == "bool")
        return Editor::boolean;
    return enumValues.isEmpty() ? Editor::text : Editor::enumeration;
}

std::optional<QString> CellEditInfo::whyNotTypable() const
{
    if (isSetByDatabase)
        return "The database sets this value by itself.";
    constexpr int longestText = 100'000; // a one-line field lays out all of its text at each key
    if (currentValue.kind() == DatabaseValue::Kind::data)
        return "Bytes cannot be edited here."; // their text only tells their number
    if (initialText().size() > longestText)
        return "Too long to be edited here.";
    return std::nullopt;
}

QString CellEditInfo::initialText() const { return currentValue.nonNullDescription().value_or(QString()); }

std::optional<bool> CellEditInfo::initialTruth() const
{
    if (currentValue.isNull())
        return false;
    const DatabaseValue parsed = DatabaseValue::parse(initialText(), "boolean");
    return parsed.kind() == DatabaseValue::Kind::boolean ? std::optional(parsed.asBoolean()) : std::nullopt;
}

bool CellEditInfo::meansNull(const QString &text) const
{
    if (!text.isEmpty())
        return text == nullWord;
    if (editor() == Editor::enumeration)
        return !enumValues.contains(text);
    const bool isReported = reportedType && reportedType != "unknown";
    return currentValue.isNumber() || hasNoEmptyText(isReported ? *reportedType : dataType);
}

DatabaseValue CellEditInfo::valueOfText(const QString &text) const
{
    if (!currentValue.isNull() && text == initialText())
        return currentValue;
    return meansNull(text) ? DatabaseValue::null() : valueOfWord(text);
}

DatabaseValue CellEditInfo::valueOfWord(const QString &text) const
{
    if (editor() == Editor::enumeration)
        return DatabaseValue::text(text);
    if (reportedType) {
        const DatabaseValue value = DatabaseValue::parse(text, *reportedType);
        // The servers' floating point is loaded as its digits, and a typed "3" is to equal a loaded one.
        const bool keepsDigits = value.kind() == DatabaseValue::Kind::double_ && isPlainDecimal(text.toStdString());
        return keepsDigits ? DatabaseValue::decimal(text) : value;
    }

    if (isUntyped && currentValue.kind() != DatabaseValue::Kind::text) {
        const DatabaseValue whole = DatabaseValue::parse(text, "integer");
        const DatabaseValue number = whole.isNumber() ? whole : DatabaseValue::parse(text, "real");
        // Where no number stood before, "007" stays what it is.
        const bool readsTheSame = isPlainDecimal(text.toStdString()) && number.description() == text;
        return currentValue.isNumber() || readsTheSame ? number : DatabaseValue::text(text);
    }
    return DatabaseValue::parse(text, dataType);
}

std::optional<QString> CellEditInfo::whyNotStorable(const DatabaseValue &value) const
{
    const bool isForNumbers = DatabaseValue::parse("0", dataType).isNumber();
    if (reportedType || !isForNumbers || value == currentValue || value.kind() != DatabaseValue::Kind::text
        || isNumberInSQL(value.asText().trimmed()))
        return std::nullopt;
    constexpr int mostCharacters = 40;
    return QString("\"%1\" is not a number, and \"%2\" would keep it as a text. Decimals are written with a point: 1.5")
        .arg(value.asText().left(mostCharacters), columnName);
}

DatabaseValue CellEditInfo::valueOfTruth(std::optional<bool> truth) const
{
    const bool isUntouched = !truth || (!currentValue.isNull() && truth == initialTruth());
    return isUntouched ? currentValue : DatabaseValue::boolean(*truth);
}
