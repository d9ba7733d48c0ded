#include "platform/json/Json.h"

#include "support/Testing.h"

TEST(ParseJson, GivesWhatTheLibraryGives)
{
    const char *const texts[] = {
        R"([{"b":1,"a":[],"c":{}},-2,1.50,18446744073709551615,true,null,"é\u0000\n",[[{}]]])",
        R"({"a":1,"b":{"a":2},"a":[3],"c":0,"b":4})",
        R"([0,{"a":1,"b":2,"c":3,"d":4,"e":5,"f":6,"g":7,"h":8,"i":9,"j":0,"k":1,"l":2,"m":3,"n":4,"o":5,"p":6,"b":7}])",
        " 7 ",
        "\"\"",
        "{}",
    };
    for (const char *text : texts)
        EXPECT_EQ(parseJson(text).dump(), Json::parse(text).dump()) << text;
}

TEST(ParseJson, TellsWhyItCannotRead)
{
    const std::pair<QByteArray, QString> cases[] {
        { R"({"password":"secret)", "Invalid JSON at byte 20" },
        { "[1] 2", "Invalid JSON at byte 5" },
        { "", "Invalid JSON at byte 1" },
        { "[1e999]", "A number in the JSON is out of range" },
        { QByteArray(100'000, '['), "The JSON is nested too deeply" },
    };
    for (const auto &[text, problem] : cases)
        EXPECT_EQ(failureOf([&] { parseJson(text); }), problem) << text.left(20).toStdString();
}
