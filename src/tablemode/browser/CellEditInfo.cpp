#include "tablemode/browser/CellEditInfo.h"

#include "model/editing/PendingChanges.h"

CellEditInfo CellEditInfo::of(const PendingChanges &changes, qsizetype row, int column)
{
    const ColumnInfo &loaded = changes.columns()[column];
    CellEditInfo info { .row = row,
                        .column = column,
                        .columnName = loaded.name,
                        .dataType = loaded.dataType,
                        .currentValue = changes.value(row, column).value_or(DatabaseValue()) };
    if (const ColumnDefinition *definition = changes.tableInfo().column(loaded.name)) {
        info.dataType = definition->dataType;
        info.isNullable = definition->isNullable;
        // An array of an enumeration has labels too, but is not one of them.
        if (definition->underlyingDataType != "ARRAY")
            info.enumValues = definition->enumValues.value_or(QStringList());
    }
    return info;
}

CellEditInfo::Editor CellEditInfo::editor() const
{
    if (currentValue.kind() == DatabaseValue::Kind::data)
        return Editor::bytes;
    if (const QString type = dataType.toLower(); type == "boolean" || type == "bool")
        return Editor::boolean;
    return enumValues.isEmpty() ? Editor::text : Editor::enumeration;
}

QString CellEditInfo::initialText() const { return currentValue.nonNullDescription().value_or(QString()); }

std::optional<bool> CellEditInfo::initialTruth() const
{
    if (currentValue.isNull())
        return false;
    const DatabaseValue parsed = DatabaseValue::parse(initialText(), "boolean");
    return parsed.kind() == DatabaseValue::Kind::boolean ? std::optional(parsed.asBoolean()) : std::nullopt;
}

DatabaseValue CellEditInfo::valueOfText(const QString &text) const
{
    if (!currentValue.isNull() && text == initialText())
        return currentValue;
    return editor() == Editor::enumeration ? DatabaseValue::text(text) : DatabaseValue::parse(text, dataType);
}

DatabaseValue CellEditInfo::valueOfTruth(std::optional<bool> truth) const
{
    const bool isUntouched = !truth || (!currentValue.isNull() && truth == initialTruth());
    return isUntouched ? currentValue : DatabaseValue::boolean(*truth);
}
