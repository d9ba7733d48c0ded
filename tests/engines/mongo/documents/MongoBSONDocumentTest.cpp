#include "engines/mongo/documents/MongoBSONDocument.h"

#include "engines/mongo/shell/MongoExtendedJSON.h"
#include "support/Testing.h"

namespace {

/// Without white space and double quotes.
QString asSent(const QString &typed)
{
    const auto document = MongoBSONDocument::fromJSON(MongoExtendedJSON::convertShellLiterals(typed), "Refused: ");
    return document.canonicalJSON().remove(' ').remove('"');
}

QString regex(const QString &pattern, const QString &options = {})
{
    return QString("{$regularExpression:{pattern:%1,options:%2}}").arg(pattern, options);
}

}

TEST(MongoBSONDocument, OperatorsThatLookLikeOlderValuesMeanWhatWasTyped)
{
    const std::pair<QString, QString> cases[] {
        { "{b: /x/i, a: {$regex: 'y'}}", "{b:" + regex("x", "i") + ",a:" + regex("y") + '}' },
        { "{$or: [{a: {$regex: 'x', $options: 'i'}}, {a: {$regex: 'y'}}]}",
          "{$or:[{a:" + regex("x", "i") + "},{a:" + regex("y") + "}]}" },
        { "{a: {$regex: /x/, $options: 'i'}}", "{a:{$regex:" + regex("x") + ",$options:i}}" },
        { "{a: {$regex: 'x', $nin: ['xy']}}", "{a:{$regex:x,$nin:[xy]}}" },
        { "{tags: {$elemMatch: {$regex: '^a'}}}", "{tags:{$elemMatch:{$regex:^a}}}" },
        { "{tags: {$all: [{$elemMatch: {$options: 'i', $regex: 'a'}}]}}",
          "{tags:{$all:[{$elemMatch:{$options:i,$regex:a}}]}}" },
        { "{a: {$type: 2}, '': 1.0}", "{a:{$type:{$numberInt:2}},:{$numberDouble:1.0}}" },
        { "{a: {$not: {$type: ['int', 'long']}}}", "{a:{$not:{$type:[int,long]}}}" },
        { "{a: {$type: '05', $binary: 'AQI='}}", "{a:{$binary:{base64:AQI=,subType:05}}}" },
    };
    for (const auto &[typed, sent] : cases)
        EXPECT_EQ(asSent(typed), sent);

    for (const QString typed : { R"({a: {$type: 2}, "b\u0000c": 1})", R"({a: {$type: 2}, b: ISODate("never")})" })
        EXPECT_TRUE(failureOf([&] { asSent(typed); }).contains("Refused: ")) << typed;
}

TEST(MongoBSONDocument, RefusesAWholeNumberThatWouldBecomeAnother)
{
    EXPECT_EQ(asSent("{a: [-9223372036854775808, 1E20], b: '18446744073709551616'}"),
              "{a:[{$numberLong:-9223372036854775808},{$numberDouble:1e+20}],b:18446744073709551616}");
    for (const QString number : { "9223372036854775808", "18446744073709551616", "-100000000000000000000" }) {
        const QString failure = failureOf([&] { asSent("{a: {$in: [1, " + number + "]}}"); });
        EXPECT_TRUE(failure.endsWith(QString(R"(%1 is out of range. Write NumberDecimal("%1").)").arg(number)))
            << failure;
    }
}
