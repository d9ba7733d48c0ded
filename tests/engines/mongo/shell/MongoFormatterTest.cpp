#include "engines/mongo/shell/MongoFormatter.h"

#include "engines/mongo/documents/MongoBSONDocument.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "support/Testing.h"

TEST(MongoFormatter, IndentsObjectsAndLeavesTheRestAsTyped)
{
    const QString formatted = R"(db.users.find({
  "age" : {
    "$gt" : 30
  },
  "in" : [
    {},
    []
  ],
  "name" : {
    "$regularExpression" : {
      "options" : "i",
      "pattern" : "^al"
    }
  }
})  .sort({
  "age" : -1
}).limit( 5 ))";
    EXPECT_EQ(MongoFormatter::format(
                  " db.users.find({name: /^al/i, age: {$gt: 30}, in: [{ }, [ ]]})  .sort({age: -1}).limit( 5 )\n"),
              formatted);
    EXPECT_EQ(MongoFormatter::format(formatted), formatted);
}

TEST(MongoFormatter, SortsKeysOnlyWhereTheirOrderMeansNothing)
{
    // Compared without white space and double quotes.
    const std::pair<QString, QString> cases[] {
        { "find({b: {$lt: 2, $gt: 1}, a: {y: 1, x: 2}})", "find({a:{y:1,x:2},b:{$gt:1,$lt:2}})" },
        { "find().sort({b: 1, a: 1}).project({b: 1, a: 1})", "find().sort({b:1,a:1}).project({a:1,b:1})" },
        { "findOne({b: 1, a: 1}, {d: 1, c: 1})", "findOne({a:1,b:1},{c:1,d:1})" },
        { R"(distinct("{b: 1}", {b: 1, a: 1}))", "distinct({b:1},{a:1,b:1})" },
        { "aggregate([{$match: {b: 1, a: 1}}, {$sort: {b: 1, a: 1}}, {$group: {_id: {b: 1, a: 1}, A: 1}}])",
          "aggregate([{$match:{a:1,b:1}},{$sort:{b:1,a:1}},{$group:{_id:{b:1,a:1},A:1}}])" },
        { "aggregate([{$project: {b: {$literal: {$y: 1, $x: 1}}, a: 1}}])",
          "aggregate([{$project:{b:{$literal:{$y:1,$x:1}},a:1}}])" },
        { "find({a: {$ref: 'c', $id: 1}})", "find({a:{$ref:c,$id:1}})" },
        { "find({a: {$regex: 'x', $options: 'i'}})", "find({a:{$options:i,$regex:x}})" },
        { "find({a: {$type: 2, $regex: 'x', $ne: 1}})", "find({a:{$ne:1,$regex:x,$type:2}})" },
        { "find({b: 2, a: 1.0, b: 1, c: 12345678901234567890e-2})", "find({a:1.0,b:2,b:1,c:12345678901234567890e-2})" },
        { R"(find({c: '}{', b: /x{2}/, a: "\\"}))",
          R"(find({a:\\,b:{$regularExpression:{options:,pattern:x{2}}},c:}{}))" },
        { "find({b: 1, /* { */ a: 1}) // {b", "find({b:1,/*{*/a:1})//{b" },
    };
    const auto squeezed = [](const QString &statement) {
        return MongoFormatter::format(statement).remove(QRegularExpression("[\\s\"]"));
    };
    for (const auto &[call, expected] : cases)
        EXPECT_EQ(squeezed("db.c." + call), "db.c." + expected);
    EXPECT_EQ(squeezed("db.runCommand({ping: 1, comment: 2})"), "db.runCommand({ping:1,comment:2})");
}

TEST(MongoFormatter, TheDriverReadsTheSameValuesAfterwards)
{
    const auto asSent = [](const QString &statement) {
        const auto find = std::get<MongoRequest::Find>(MongoShellParser::parse(statement).operation);
        return MongoBSONDocument::fromJSON(find.filter, {}).canonicalJSON();
    };
    for (const QString value :
         { "1.0", "9007199254740993", R"('\u00e9\/')", R"(/a\/"b"/im)", "{$regex: 'x', $size: 2}",
           "{$regex: 'x', $options: 'i'}", "{$type: '00', $binary: 'AQI='}", R"(NumberDecimal("1.50"))",
           "{$binary: {subType: '00', base64: 'AQI='}}", "{$scope: {b: 1, a: 1}, $code: 'f'}" }) {
        const QString statement = "db.c.find({a: " + value + "})";
        EXPECT_EQ(asSent(MongoFormatter::format(statement)), asSent(statement));
    }
}

TEST(MongoFormatter, RefusesWhatDoesNotParse)
{
    EXPECT_EQ(failureOf([] { MongoFormatter::format(" \n"); }), "Query is empty.");
    EXPECT_EQ(failureOf([] { MongoFormatter::format("db.c.find().sort("); }),
              "Cannot parse query: Syntax error: Unmatched ( (line 1, col 18)");
}
