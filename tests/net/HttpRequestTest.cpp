#include "net/HttpRequest.h"
#include "support/HttpServer.h"
#include "support/Testing.h"

#include <QThreadPool>
#include <QTimer>
#include <semaphore>

namespace {

using End = HttpServer::End;
using testing::ElementsAre;

struct Http : testing::Test {
    Http()
    {
        request.url = server.url("/ask");
        request.onLine = [this](const QByteArray &line) { lines.append(line); };
    }
    QString failure(std::stop_token stop = {}) const
    {
        return failureOf([&] { wait(request.send(stop)); });
    }

    HttpServer server;
    HttpRequest request;
    QList<QByteArray> lines;
};

TEST_F(Http, SendsWhatItIsGivenAndGivesTheBodyOfAnyStatus)
{
    request = { .method = "POST", .url = request.url, .headers = { { "X-Key", "secret" } }, .body = "question" };
    for (const int status : { 200, 201, 400, 401, 404, 500 }) {
        server.replyWith({ .body = "one\ntwo", .status = status });
        const HttpResponse response = wait(request.send());
        EXPECT_EQ(response.status, status);
        EXPECT_EQ(response.body, "one\ntwo") << status;
    }
    const auto seen = server.requests().last();
    EXPECT_EQ(seen.method + seen.path + ' ' + seen.headers["x-key"] + ' ' + seen.body, "POST/ask secret question");
}

TEST_F(Http, PutsLinesTogetherFromAnyPieces)
{
    server.replyWith({ .body = "größer\r\n\nlast", .pieceSize = 1 });
    EXPECT_EQ(wait(request.send()).body, "");
    EXPECT_THAT(lines, ElementsAre("größer", "", "last"));

    server.replyWith({ .body = "refused\n", .status = 403 });
    EXPECT_EQ(wait(request.send()).body, "refused\n");
    EXPECT_EQ(lines.size(), 3);
}

TEST_F(Http, TakesTheProxyOfTheEnvironmentButNotToThisMachine)
{
    HttpServer proxy;
    proxy.replyWith({ "by proxy" });
    server.replyWith({ "directly" });
    qputenv("http_proxy", proxy.url().toUtf8());
    const auto reset = qScopeGuard([] { qunsetenv("http_proxy"); });
    wait(request.send());
    request.url = "http://models.example/ask";
    wait(request.send());
    EXPECT_THAT(lines, ElementsAre("directly", "by proxy"));
    EXPECT_EQ(proxy.requests().last().path, "http://models.example/ask");
}

TEST_F(Http, AStopDoesNotWaitForTheSearchOfAProxy)
{
    std::binary_semaphore isFound { 0 };
    QThreadPool *threads = QThreadPool::globalInstance();
    for (int busy = 0; busy < threads->maxThreadCount(); ++busy)
        threads->start([&isFound] { isFound.acquire(), isFound.release(); });
    const auto end = qScopeGuard([&] {
        isFound.release();
        threads->waitForDone();
    });
    request.url = "http://models.example/ask";
    std::stop_source source;
    QTimer::singleShot(0, [&source] { source.request_stop(); });
    EXPECT_THROW(wait(request.send(source.get_token())), UserCancelled);
}

TEST_F(Http, SaysWhyNoWholeReplyCame)
{
    server.replyWith({ .body = "whole\nhal", .end = End::brokenOff });
    EXPECT_TRUE(failure().startsWith("The reply from 127.0.0.1 broke off"));
    EXPECT_FALSE(lines.contains("hal"));

    for (const int status : { 200, 500 }) {
        server.replyWith({ .body = QByteArray(9 << 20, 'x'), .status = status, .end = End::heldOpen });
        EXPECT_EQ(failure(), "127.0.0.1 sent more than Brindle takes in one piece.");
    }

    request.url.setPort(TestRun::freePort());
    EXPECT_EQ(failure(), "Could not reach 127.0.0.1: Connection refused");

    server.replyWith({ .end = End::silent });
    request.url = server.url();
    request.timeout = std::chrono::milliseconds(100);
    EXPECT_EQ(failure(), "The request timed out: 127.0.0.1 sent nothing for 0.1 seconds.");
}

TEST_F(Http, EndsWithAStopOrAFailureOfItsReader)
{
    server.replyWith({ .body = "one\ntwo\n", .end = End::heldOpen });
    std::stop_source source;
    request.onLine = [&](const QByteArray &line) {
        lines.append(line);
        source.request_stop();
    };
    EXPECT_THROW(wait(request.send(source.get_token())), UserCancelled);
    EXPECT_THAT(lines, ElementsAre("one"));
    EXPECT_TRUE(eventually([this] { return !server.hasClient(); }));

    request.onLine = [](const QByteArray &line) { throw Error("Bad " + line); };
    EXPECT_EQ(failure(), "Bad one");
    EXPECT_TRUE(eventually([this] { return !server.hasClient(); }));

    server.replyWith({ .end = End::silent });
    EXPECT_THROW(wait(request.send(source.get_token())), UserCancelled);
}

TEST_F(Http, FollowsRedirectsWithinItsOriginOnly)
{
    HttpServer stranger;
    QByteArray target = "/moved";
    server.replyWith([&](const HttpServer::Request &seen) -> HttpServer::Reply {
        if (seen.path == "/moved")
            return { "here" };
        return { .status = 307, .headers = { { "Location", target } } };
    });
    EXPECT_EQ(failure(), "");
    EXPECT_THAT(lines, ElementsAre("here"));

    target = stranger.url("/steal").toUtf8();
    EXPECT_EQ(failure(), "127.0.0.1 redirected the request to another site, which was not followed.");
    EXPECT_TRUE(stranger.requests().isEmpty());
}

}
