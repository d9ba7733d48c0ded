/*
 * Turns database values into grid cell texts under various display settings and checks wording,
 * colour, alignment and slant. The cases sit in one table that a single loop runs through. Each
 * value is tried twice, directly and again from the rows of a query result that stores it, and
 * both ways must give the same cell.
 */
#include "grid/table/CellText.h"

#include "model/result/QueryResult.h"
#include "support/Testing.h"

using namespace DesignTokens;
using V = DatabaseValue;

TEST(CellText, FollowsValueAndSettings)
{
    // Text is cut at 200 UTF-16 units, but not inside a character: after 199 letters the emoji
    // would take units 200 and 201, so it is dropped whole. The characters \r, \n and \t each
    // become one space, which is why \r\n leaves two.
    const struct {
        V value;
        GridSettings settings;
        CellText expected;
    } cases[] {
        { V::integer(-7), {}, { "-7", Color::label, true } },
        { V::double_(2.5), {}, { "2.5", Color::label, true } },
        { V::text("one\r\ntwo\tthree"), {}, { "one  two three" } },
        { V::text(QString(5000, u'€')), {}, { QString(200, u'€') } },
        { V::text(QString(199, 'a') + "😀"), {}, { QString(199, 'a') } },
        { V::date(*parseISO8601("2024-01-02T03:04:05Z")), {}, { "2024-01-02T03:04:05Z" } },
        { V::boolean(true), {}, { "true", Color::success } },
        { V::boolean(false), { .booleanStyle = BooleanDisplayStyle::yesNo }, { "No", Color::error } },
        { V::boolean(true), { .booleanStyle = BooleanDisplayStyle::numeric }, { "1", Color::success } },
        { V::data("abc"), {}, { "3 bytes", Color::secondaryLabel } },
        { V::uuid("0-1"), {}, { "0-1", Color::secondaryLabel } },
        { V::json("[1]"), {}, { "[1]", Color::warning } },
        { V::json("[1]"), { .previewsJSON = false }, { "{JSON}", Color::warning } },
        { V::null(), {}, { "NULL", Color::tertiaryLabel, false, true } },
        { V::text("NULL"), {}, { "NULL" } },
        { V::null(), { .nullStyle = NullDisplayStyle::empty }, { "", Color::tertiaryLabel } },
        { V::null(), { .nullStyle = NullDisplayStyle::bracketed }, { "[NULL]", Color::tertiaryLabel } },
    };
    // rgba() reduces colours to plain numbers, so two that differ only in how they were specified
    // still count as equal.
    const auto fields = [](const CellText &cell) {
        return std::tuple(cell.text, QColor(cell.color).rgba(), cell.isRightAligned, cell.isItalic);
    };
    for (const auto &[value, settings, expected] : cases) {
        EXPECT_EQ(fields(CellText::of(value, settings)), fields(expected));
        const QueryResult stored = QueryResult::fromValues({ { "value" } }, { { value } });
        EXPECT_EQ(fields(CellText::of(*stored.rows, {}, settings)), fields(expected));
    }
}
