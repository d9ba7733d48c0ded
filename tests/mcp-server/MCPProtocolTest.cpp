/*
 * Feeds single lines to MCPProtocol::read and checks what it makes of them. The result is one of
 * three: an Answer that is complete already, a Call with a request to pass on, or Nothing where no
 * reply is due. std::get throws on the wrong one, so a test also fails when the kind is not the
 * expected one.
 */
#include "mcp-server/MCPProtocol.h"
#include "support/Testing.h"

static MCPProtocol::Meaning meaningOf(const QByteArray &line) { return MCPProtocol::read(line, "1.2.3"); }

// The params go in as they are, so a test can pass a list where an object belongs.
static QByteArray request(const QByteArray &method, const QByteArray &params = "{}")
{
    return R"({"jsonrpc":"2.0","id":"a","method":")" + method + R"(","params":)" + params + '}';
}

TEST(MCPProtocol, OddLinesGetTheirErrors)
{
    // The answer repeats the id where a valid one could be read, and has null otherwise, as for
    // broken JSON, a batch in brackets or an id that is null itself.
    const std::tuple<QByteArray, Json, int> cases[] = {
        { "{no JSON", nullptr, -32700 },
        { "7", nullptr, -32600 },
        { '[' + request("ping") + ']', nullptr, -32600 },
        { R"({"jsonrpc":"2.0","id":null,"method":"ping"})", nullptr, -32600 },
        { R"({"jsonrpc":"2.0","id":1})", 1, -32600 },
        { R"({"id":1,"method":"ping"})", 1, -32600 },
        { request("resources/list"), "a", -32601 },
        { request("tools/call", R"({"name":"drop_all"})"), "a", -32602 },
        { request("tools/call", "[]"), "a", -32602 },
        { request("tools/call", R"({"name":"get_schema","arguments":"users"})"), "a", -32602 },
        { request("tools/list", R"({"_meta":{"io.modelcontextprotocol/protocolVersion":"2099-01-01"}})"), "a", -32022 },
    };
    for (const auto &[line, id, code] : cases) {
        const Json message = std::get<MCPProtocol::Answer>(meaningOf(line)).message;
        EXPECT_EQ(message.at("id"), id) << line.data();
        EXPECT_EQ(message.at("error").at("code"), code) << line.data();
    }
    // A blank line and a notification, which has no id, get no answer, not even an error.
    for (const char *line : { " \r", R"({"jsonrpc":"2.0","method":"notifications/initialized"})" })
        EXPECT_TRUE(std::holds_alternative<MCPProtocol::Nothing>(meaningOf(line))) << line;
}

TEST(MCPProtocol, AgreesOnARevisionThatItKnows)
{
    const auto result
        = [](const QByteArray &line) { return std::get<MCPProtocol::Answer>(meaningOf(line)).message.at("result"); };
    EXPECT_EQ(result(request("initialize", R"({"protocolVersion":"2024-11-05"})")).at("protocolVersion"), "2024-11-05");
    // An unknown revision is no error in initialize: the answer offers one that is known. In the
    // _meta of a later request it is refused, as above.
    EXPECT_EQ(result(request("initialize", R"({"protocolVersion":"2099-01-01"})")).at("protocolVersion"), "2025-11-25");
    EXPECT_EQ(result(request("ping")), Json::object());
}

TEST(MCPProtocol, StructuredArgumentsTravelAsTextAndNullsNotAtAll)
{
    const auto call = std::get<MCPProtocol::Call>(meaningOf(request(
        "tools/call", R"({"name":"mongo_find","arguments":{"sort":{"b":1,"a":-1},"limit":5.0,"filter":null}})")));
    // The object given for sort becomes JSON text with b still before a, since the order of sort
    // keys decides the result in MongoDB. 5.0 becomes 5, and the null filter is left out.
    EXPECT_EQ(jsonBytes(call.request), R"({"tool":"mongo_find","arguments":{"limit":5,"sort":"{\"b\":1,\"a\":-1}"}})");
}
