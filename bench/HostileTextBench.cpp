// Texts that others send, in the forms that make a careless reader take quadratic time.

#include "Measuring.h"
#include "model/sql/SQLEffects.h"
#include "platform/json/Json.h"
#include "platform/text/Redaction.h"

namespace {

constexpr qsizetype size = 500'000;

QByteArray repeated(const QByteArray &text) { return text.repeated(size / text.size()); }

QByteArray wideObject()
{
    QByteArray json = "{";
    for (int number = 0; json.size() < size; ++number)
        json += "\"key" + QByteArray::number(number) + "\":1,";
    return json + "\"last\":1}";
}

void measureParsing(const QString &name, const QByteArray &json)
{
    const auto parse = [&] { parseJson(json); };
    const auto libraryParse = [&] { return Json::parse(json.begin(), json.end()); };
    const QList<double> medians
        = mediansInTurn({ [&] { return millisecondsOf(libraryParse); }, [&] { return millisecondsOf(parse); } });
    printFigure("the library on " + name, medians[0], "ms");
    printFigure("parseJson on " + name, medians[1], "ms");
    printFigure("parseJson against the library", medians[1] / medians[0], "x", Aim::atMost, 1.5);
}

void measure(const QString &name, const std::function<void()> &read)
{
    printFigure(name, mediansInTurn({ [&] { return millisecondsOf(read); } })[0], "ms", Aim::atMost, 50);
}

}

int main()
{
    printHeading("Reading 500 kB of text that somebody else has written");
    measureParsing("small objects", "[" + repeated(R"({"a":1},)") + "0]");
    measureParsing("records",
                   "[" + repeated(R"({"id":12,"name":"Ada","tags":["a","b"],"price":1.5,"note":null},)") + "0]");
    measureParsing("an object of many keys", wideObject());

    const QString urls = repeated("://a:b/");
    measure("maskURLCredentials on URLs without an end", [&] { maskURLCredentials(urls); });
    const QString comments = repeated("/*!");
    measure("destructiveKeyword on comments in comments", [&] { destructiveKeyword(comments, DatabaseType::mysql); });
}
