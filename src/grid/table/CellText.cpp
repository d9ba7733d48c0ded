#include "grid/table/CellText.h"

using namespace DesignTokens;
using Kind = DatabaseValue::Kind;

namespace {

QString oneLine(QString text)
{
    if (text.size() > CellText::longest)
        text = text.left(CellText::longest - text.at(CellText::longest).isLowSurrogate());
    for (QChar &character : text) {
        const char16_t code = character.unicode();
        if (code < 0x20 || (code >= 0x7F && code < 0xA0) || code == QChar::LineSeparator
            || code == QChar::ParagraphSeparator)
            character = ' ';
    }
    return text;
}

CellText described(Kind kind, QString description, const GridSettings &settings)
{
    switch (kind) {
    case Kind::integer:
    case Kind::decimal:
    case Kind::double_: return { std::move(description), Color::label, true };
    case Kind::data:
    case Kind::uuid: return { oneLine(std::move(description)), Color::secondaryLabel };
    case Kind::json: return { settings.previewsJSON ? oneLine(std::move(description)) : "{JSON}", Color::warning };
    default: return { oneLine(std::move(description)) };
    }
}

QString nullText(NullDisplayStyle style)
{
    switch (style) {
    case NullDisplayStyle::empty: return {};
    case NullDisplayStyle::bracketed: return QStringLiteral("[NULL]");
    case NullDisplayStyle::italic: break;
    }
    return QStringLiteral("NULL");
}

QString booleanText(bool truth, BooleanDisplayStyle style)
{
    switch (style) {
    case BooleanDisplayStyle::numeric: return truth ? "1" : "0";
    case BooleanDisplayStyle::yesNo: return truth ? "Yes" : "No";
    case BooleanDisplayStyle::text: break;
    }
    return truth ? "true" : "false";
}

}

CellText CellText::of(const DatabaseValue &value, const GridSettings &settings)
{
    if (value.isNull())
        return { nullText(settings.nullStyle), Color::tertiaryLabel, false,
                 settings.nullStyle == NullDisplayStyle::italic };
    if (value.kind() == Kind::boolean)
        return { booleanText(value.asBoolean(), settings.booleanStyle),
                 value.asBoolean() ? Color::success : Color::error };
    return described(value.kind(), value.description(), settings);
}

CellText CellText::of(const VerbatimCell &cell, const GridSettings &settings)
{
    if (cell.kind == Kind::boolean)
        return of(DatabaseValue::boolean(cell.text == "true"), settings);
    // No unit of a QString takes more than three bytes, so a character that is cut here lies beyond `longest`.
    return described(cell.kind, fromUtf8(cell.text.substr(0, 3 * (longest + 2))), settings);
}

CellText CellText::of(const ResultRows &rows, CellLocation cell, const GridSettings &settings)
{
    const auto verbatim = rows.verbatim(cell.row, cell.col);
    return verbatim ? of(*verbatim, settings) : of(rows.value(cell.row, cell.col), settings);
}
