/*
 * Renders stored JSON as indented text and compares the result character by character. With the
 * second argument true, MongoDB's extended JSON objects are also written as shell literals; with
 * false they stay objects. Input that is not valid JSON, or that no literal can express, must come
 * through without loss.
 */
#include "inspectors/json/JSONExtendedRenderer.h"

#include "support/Testing.h"

TEST(JSONExtendedRenderer, IndentsAndKeepsEveryCharacter)
{
    // Nested so deeply that a parser that calls itself for each level could exhaust the stack. The
    // text is expected back unchanged.
    const QString tooDeep = QString(100'000, '[') + QString(100'000, ']');
    // Repeated keys keep their order, and numbers and escapes keep their spelling, so the text
    // cannot have gone through a parsed value. A trailing comma, a leading zero or text after the
    // end leaves the whole input as it was, even the $oid in it.
    const QList<std::pair<QString, QString>> cases {
        { R"({"b":1,"a":[true,null,{}],"b":[ ]})",
          "{\n  \"b\": 1,\n  \"a\": [\n    true,\n    null,\n    {}\n  ],\n  \"b\": []\n}" },
        { "[12345678901234567890,1e400,-0.10]", "[\n  12345678901234567890,\n  1e400,\n  -0.10\n]" },
        { R"( "\u00e4\/\n{" )", R"("\u00e4\/\n{")" },
        { R"({"a": 1,})", R"({"a": 1,})" },
        { "[01]", "[01]" },
        { "[1.]", "[1.]" },
        { R"([{"$oid": "1"}] x)", R"([{"$oid": "1"}] x)" },
        { "", "" },
        { tooDeep, tooDeep },
    };
    for (const auto &[stored, shown] : cases) {
        const JSONRenderedDocument document = JSONExtendedRenderer::render(stored, true);
        EXPECT_EQ(document.text, shown);
    }
}

TEST(JSONExtendedRenderer, WritesExtendedJSONAsShellLiterals)
{
    // In the pattern a/b\/c\\/ the first slash gains a backslash and the second already has one.
    // The third follows an escaped backslash, so it is bare and gains one too. Binary subtypes are
    // hexadecimal, hence 80 becomes 128, and subtype 04 is a UUID only with 16 bytes. The long
    // exceeds 2^53, beyond which a double would lose digits, so it stays quoted.
    const QList<std::pair<QString, QString>> cases {
        { R"({"$oid":"507f1f77bcf86cd799439011"})", R"(ObjectId("507f1f77bcf86cd799439011"))" },
        { R"({"$date":"2024-05-01T12:30:00Z"})", R"(ISODate("2024-05-01T12:30:00Z"))" },
        { R"({"$date":{"$numberLong":"1714566600123"}})", R"(ISODate("2024-05-01T12:30:00.123Z"))" },
        { R"({"$date":{"$numberLong":"-1"}})", R"(ISODate("1969-12-31T23:59:59.999Z"))" },
        { R"({"$date":{"$numberLong":"-62167219200000"}})", R"(ISODate("0000-01-01T00:00:00.000Z"))" },
        { R"({"$numberInt":"-7"})", "-7" },
        { R"({"$numberDouble":"1.5E+300"})", "1.5E+300" },
        { R"({"$numberLong":"9007199254740993"})", R"(NumberLong("9007199254740993"))" },
        { R"({"$numberDecimal":"1.10"})", R"(NumberDecimal("1.10"))" },
        { R"({"$regularExpression":{"pattern":"a/b\\/c\\\\/","options":"i"}})", R"(/a\/b\/c\\\//i)" },
        { R"({"$binary":{"base64":"ABEiM0RVZneImaq7zN3u/w==","subType":"04"}})",
          R"(UUID("00112233-4455-6677-8899-aabbccddeeff"))" },
        { R"({"$binary":{"base64":"AQI=","subType":"04"}})", R"(BinData(4, "AQI="))" },
        { R"({"$binary":{"subType":"80","base64":"AQI="}})", R"(BinData(128, "AQI="))" },
        { R"({"$timestamp":{"t":5,"i":2}})", "Timestamp(5, 2)" },
        { R"({"$minKey":1})", "MinKey()" },
        { R"({"$maxKey":1})", "MaxKey()" },
        { R"({"$undefined":true})", "undefined" },
    };
    for (const auto &[stored, shown] : cases) {
        const JSONRenderedDocument document = JSONExtendedRenderer::render(stored, true);
        EXPECT_EQ(document.text, shown);
    }
}

TEST(JSONExtendedRenderer, LeavesTheJSONOfOtherDatabasesAsItIsStored)
{
    EXPECT_EQ(JSONExtendedRenderer::render(R"([{"$numberInt":"7"}])", false).text,
              "[\n  {\n    \"$numberInt\": \"7\"\n  }\n]");
}

TEST(JSONExtendedRenderer, LeavesAsJSONWhatNoLiteralSays)
{
    // Each case just misses a literal: an extra or absent member, a wrong type, a number without
    // digits, a line break in a pattern, or the first millisecond of the year 10000.
    for (const QString stored : {
             R"({"$oid":"507f1f77bcf86cd799439011","more":1})",
             R"({"$oid":5})",
             R"({"$numberDouble":"NaN"})",
             R"({"$numberDouble":"-Infinity"})",
             R"({"$date":{"$numberLong":"253402300800000"}})",
             R"({"$regularExpression":{"pattern":"a\nb","options":""}})",
             R"({"$timestamp":{"t":5}})",
             R"({"$minKey":0})",
         }) {
        const JSONRenderedDocument document = JSONExtendedRenderer::render(stored, true);
        // Removing whitespace undoes the indentation. This works only while the stored texts
        // contain no spaces of their own.
        EXPECT_EQ(document.text.simplified().remove(' '), stored);
    }
}
