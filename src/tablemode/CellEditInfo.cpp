#include "tablemode/CellEditInfo.h"

#include "model/editing/PendingChanges.h"
#include "model/export/ResultExport.h"
#include "model/sqlite/StoredBySQLite.h"
#include "platform/text/NumberText.h"
#include "tablemode/TypedDate.h"
#include "tablemode/TypedNull.h"

#include <QRegularExpression>

using Kind = DatabaseValue::Kind;

/// Texts are looked for first of all, then fractions, and one is enough: that may be `found` already.
static Kind kindOfCells(const QueryResult &page, int column, Kind found)
{
    for (qsizetype row = 0; row < page.rows->count() && found != Kind::text; ++row) {
        const Kind kind = page.value(row, column).kind();
        if (kind == Kind::text || (kind != Kind::null && found != Kind::double_))
            found = kind;
    }
    return found;
}

static bool isForNumbers(const QString &dataType)
{
    return DatabaseValue::isNumber(DatabaseValue::parse("0", dataType).kind())
        || dataType.startsWith("money", Qt::CaseInsensitive);
}

static bool isForTexts(const QString &dataType)
{
    static const QRegularExpression texts("char|text|clob|string", QRegularExpression::CaseInsensitiveOption);
    return dataType.contains(texts);
}

CellEditInfo CellEditInfo::of(const PendingChanges &changes, qsizetype row, int column, DatabaseType databaseType)
{
    const ColumnInfo &loaded = changes.columns()[column];
    CellEditInfo info { .row = row,
                        .column = column,
                        .columnName = loaded.name,
                        .dataType = loaded.dataType,
                        .currentValue = changes.value(row, column).value_or(DatabaseValue()) };
    info.isLeftAlone = changes.isLeftAlone(row, column);
    info.takesDefault = changes.takesDefault(row, column);
    if (databaseType != DatabaseType::sqlite)
        info.reportedType = loaded.dataType;
    if (const ColumnDefinition *definition = changes.tableInfo().column(loaded.name)) {
        info.dataType = definition->dataType;
        info.isNullable = definition->isNullable;
        info.isUntyped = definition->underlyingDataType == "ANY";
        if (!changes.isRowInserted(row)) {
            const bool isEdited = changes.isCellModified(row, column);
            info.storedKind = (isEdited ? changes.loaded().value(row, column) : info.currentValue).kind();
        }
        if (databaseType == DatabaseType::sqlite && !info.isUntyped)
            info.columnKind = kindOfCells(changes.loaded(), column, info.storedKind);
        info.isSetByDatabase = definition->valueClause.value_or("").startsWith("GENERATED ALWAYS");
        // An array of an enumeration has labels too, but is not one of them.
        if (definition->underlyingDataType != "ARRAY")
            info.enumValues = definition->enumValues.value_or(QStringList());
    }
    return info;
}

CellEditInfo::Editor CellEditInfo::editor() const
{
    if (isSetByDatabase || currentValue.kind() == Kind::data)
        return Editor::text;
    if (const QString type = dataType.toLower(); (type == "boolean" || type == "bool") && columnKind != Kind::text)
        return Editor::boolean;
    return enumValues.isEmpty() ? Editor::text : Editor::enumeration;
}

std::optional<QString> CellEditInfo::whyNotTypable() const
{
    if (isSetByDatabase)
        return "The database sets this value by itself.";
    constexpr int longestText = 100'000; // a one-line field lays out all of its text at each key
    const bool areManyBytes = currentValue.kind() == Kind::data && currentValue.asData().size() > longestText / 2;
    if (areManyBytes || initialText().size() > longestText)
        return "Too long to be edited here.";
    return std::nullopt;
}

QString CellEditInfo::initialText() const { return currentValue.isNull() ? QString() : wholeText(currentValue); }

std::optional<bool> CellEditInfo::initialTruth() const
{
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

bool CellEditInfo::meansEmptyText() const
{
    const QString type = dataType + ' ' + reportedType.value_or(QString()); // a domain has a name of its own
    return isLeftAlone && !isNullable && !takesDefault && editor() == Editor::text && isForTexts(type) && !meansNull({})
        && !holdsBytes();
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
    // MySQL reports texts and bytes alike.
    if (const DatabaseValue bytes = DatabaseValue::parse(text, typeForBytes()); bytes.kind() == Kind::data)
        return bytes;
    if (reportedType) {
        const DatabaseValue value = DatabaseValue::parse(text, *reportedType);
        // The servers' floating point is loaded as its digits, and a typed "3" is to equal a loaded one.
        const bool keepsDigits = value.kind() == DatabaseValue::Kind::double_ && isPlainDecimal(text.toStdString());
        return keepsDigits ? DatabaseValue::decimal(text) : value;
    }

    const DatabaseValue value = DatabaseValue::parse(text, dataType);
    // Beside "Y" and "N", a "no" is a word too.
    if (value.kind() == Kind::boolean && columnKind == Kind::text)
        return DatabaseValue::text(text);
    if (isUntyped && storedKind != Kind::text) {
        // Nothing tells whether a number is meant. So "007" and "1.10" stay as they are, also in the place of an integer.
        const DatabaseValue whole = DatabaseValue::parse(text, "integer");
        const DatabaseValue number = whole.isNumber() ? whole : DatabaseValue::parse(text, "real");
        const bool isSame = storedKind == Kind::double_ && isPlainDecimal(text.toStdString())
            ? isSameNumber(number.description(), text)
            : isNumberInSQL(text) && number.description() == text;
        return isSame ? number : DatabaseValue::text(text);
    }
    return value;
}

QString CellEditInfo::typeForBytes() const { return currentValue.kind() == Kind::data ? "blob" : dataType; }

bool CellEditInfo::holdsBytes() const { return DatabaseValue::parse("\\x", typeForBytes()).kind() == Kind::data; }

std::optional<QString> CellEditInfo::whyNotStorable(const DatabaseValue &value) const
{
    if (value.isNull() || value == currentValue)
        return std::nullopt;
    constexpr int mostCharacters = 40;
    const QString text = value.description();
    const QString typed = '"' + text.left(mostCharacters) + '"';
    if (text.startsWith("\\x") && holdsBytes())
        return typed + " is not made of whole bytes, which have two hexadecimal digits each.";
    if (!reportedType)
        return whySQLiteWouldChange(value, typed);
    return whyUnclearDate(text, *reportedType);
}

std::optional<QString> CellEditInfo::whySQLiteWouldChange(const DatabaseValue &value, const QString &typed) const
{
    if (isUntyped || value.kind() == Kind::boolean || value.kind() == Kind::data)
        return std::nullopt;
    DatabaseValue stored;
    try {
        stored = storedBySQLite(value, dataType);
    } catch (const Error &error) {
        return error.message();
    }
    const bool isNumber = isForNumbers(dataType) || (DatabaseValue::isNumber(columnKind) && !isForTexts(dataType));
    const QString text = value.description(), kept = stored.description();
    if (!stored.isNumber()) {
        if (columnKind == Kind::text)
            return std::nullopt;
        const QString keeps = ", and \"" + columnName + "\" would keep it as a text.";
        if (DatabaseValue::parse("0", dataType).kind() == Kind::boolean)
            return typed + " is neither true nor false" + keeps;
        return isNumber ? std::optional(typed + " is not a number" + keeps + " Decimals are written with a point: 1.5")
                        : std::nullopt;
    }
    // Among whole numbers, "01067" may be a code. Beside texts such as "+41 44", it is one also where the type is a number.
    static const QRegularExpression leadingZero("^0\\d");
    const bool isAmount = columnKind == Kind::double_
        || (isForNumbers(dataType) && (columnKind != Kind::text || !text.contains(leadingZero)));
    if (isAmount ? isSameNumber(text.trimmed(), kept) : text == kept)
        return std::nullopt;
    return '"' + columnName + "\" would make " + kept + " of " + typed + ", because its type is " + dataType + '.';
}

DatabaseValue CellEditInfo::valueOfTruth(std::optional<bool> truth) const
{
    const bool isUntouched = !truth || truth == initialTruth();
    return isUntouched ? currentValue : DatabaseValue::boolean(*truth);
}
