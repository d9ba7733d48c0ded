/*
 * Feeds hand-written hex of geometries to the reader and compares the text that comes out. ewktOf
 * stands between them and turns a refused input into "none", so that good and bad input are
 * checked alike.
 */
#include "engines/sql/postgresql/WKBReader.h"

#include "support/Testing.h"

namespace {

const QByteArray littlePoint = "0101000000000000000000F03F0000000000000040";
const QByteArray bigPoint = "00000000013ff00000000000004000000000000000";
const QByteArray collectionOfOne = "010700000001000000";

QString ewktOf(const QByteArray &hex)
{
    const auto geometry = WKBReader::geometryFromHex(hex.toStdString());
    return geometry ? geometry->ewkt() : "none";
}

}

TEST(WKBReader, ReadsEitherByteOrder)
{
    // The bytes after a complete geometry are ignored.
    EXPECT_EQ(ewktOf(bigPoint + "FFFF"), "POINT(1 2)");
    EXPECT_EQ(ewktOf("010700000002000000" + bigPoint + littlePoint), "GEOMETRYCOLLECTION(POINT(1 2), POINT(1 2))");
}

TEST(WKBReader, GivesNothingForWhatIsNoGeometry)
{
    // A half byte, a foreign character, a truncated point, an announced count without data and
    // 100,000 nested collections must each end in "none", not in a crash.
    const QByteArray cases[] {
        "",
        littlePoint + "0",
        littlePoint + "0 ",
        littlePoint.chopped(2),
        "02" + littlePoint.mid(2),
        "0108" + littlePoint.mid(4),
        "01E903" + littlePoint.mid(6),
        "0102000000FFFFFFFF",
        "010500000001000000" + littlePoint,
        collectionOfOne.repeated(100'000) + littlePoint,
    };
    for (const QByteArray &hex : cases)
        EXPECT_EQ(ewktOf(hex), "none") << hex.left(60).constData();
}
