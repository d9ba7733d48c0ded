#include "engines/mongo/documents/MongoJSON.h"
#include "engines/mongo/documents/MongoResults.h"
#include "model/export/ResultExport.h"
#include "support/Testing.h"

namespace {

MongoBSONDocument document(const QString &json) { return MongoBSONDocument::fromJSON(json, {}); }

const QString bytes = QByteArray(300, 'x').toBase64();

/// One field for each type, "_id" not in front.
const QString everything = R"({ "z" : { "$numberDouble" : "19.99" }, "_id" : { "$oid" : "65a1b2c3d4e5f60718293a4b" }, )"
                           R"("e" : { "b" : [ { "$numberDouble" : "19.99" } ], "a" : { } }, "n" : null, "t" : true, )"
                           R"("f" : { "$binary" : { "base64" : ")"
    + bytes + R"(", "subType" : "04" } }, "i" : { "$numberInt" : "1" }, "l" : { "$numberLong" : "9007199254740993" }, )"
    + R"("d" : { "$date" : { "$numberLong" : "-1001" } }, "x" : { "$numberDecimal" : "1.50" }, "s" : "ü/\"\n\u0001", )"
      R"("r" : { "$regularExpression" : { "pattern" : "^a", "options" : "i" } }, "k" : { "$minKey" : 1 }, )"
      R"("m" : { "$timestamp" : { "t" : 4, "i" : 3 } }, "c" : { "$code" : "f", "$scope" : { "g" : "h" } }, )"
      R"("p" : { "$dbPointer" : { "$ref" : "c", "$id" : { "$oid" : "65a1b2c3d4e5f60718293a4b" } } }, )"
      R"("y" : { "$symbol" : "s" }, "u" : { "$undefined" : true }, "q" : { "$numberDouble" : "-Infinity" } })";

}

TEST(MongoExport, JSONHoldsTheVeryDocuments)
{
    const QueryResult result = makeQueryResult({ document(everything), document(R"({ "other" : "x" })") });
    const QString json = exportToText(ExportFormat::json, { .result = result, .rowOrder = { { 1, 0 } } });
    EXPECT_EQ(json, "[\n  { \"other\" : \"x\" },\n  " + everything + "\n]");
    EXPECT_TRUE(bson_equal(document(everything).raw(), document(json.section('\n', 2, 2)).raw()));

    const QueryResult values = makeDistinctResult("a.b", document(R"({"values": [{"b": 1, "a": 1.5}]})"));
    EXPECT_EQ(exportToText(ExportFormat::json, { values }),
              "[\n  { \"a.b\" : { \"b\" : { \"$numberInt\" : \"1\" }, \"a\" : { \"$numberDouble\" : \"1.5\" } } }\n]");
}

TEST(MongoExport, NoFormatCutsBytesShort)
{
    const QString field = R"({ "$binary" : { "base64" : ")" + bytes + R"(", "subType" : "00" } })";
    const QueryResult result = makeQueryResult({ document(R"({"a": 1, "b": )" + field + '}') });
    for (const ExportFormat format : { ExportFormat::csv, ExportFormat::tsv, ExportFormat::sql })
        EXPECT_TRUE(exportToText(format, { result }).contains(bytes)) << rawValue(format);
}

TEST(MongoExport, DecimalsAreNumbersToTheGrid)
{
    const QueryResult result = makeQueryResult({ document(R"({"a": {"$numberDecimal": "1.2E+30"}})") });
    EXPECT_TRUE(DatabaseValue::isNumber(result.rows->verbatim(0, 0)->kind));
}

TEST(MongoExport, InvalidUTF8CostsOneCharacter)
{
    bson_t *raw = bson_new();
    const MongoBSONDocument damaged(raw);
    bson_append_utf8(raw, "a", 1, "x\xFFy", 3);
    EXPECT_EQ(extendedJSON(damaged.raw()), "{ \"a\" : \"x\uFFFDy\" }");
}
