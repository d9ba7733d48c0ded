#include "ai/service/AIError.h"
#include "ai/service/AIService.h"
#include "ai/service/providers/CLIProvider.h"
#include "platform/process/Shell.h"
#include "support/Processes.h"
#include "support/StandInAI.h"
#include "support/Testing.h"

namespace {

using enum CLIProviderKind;
using testing::ElementsAre;

/// In pieces that cut through lines.
QString replay(const QString &stream, int exitCode = 0)
{
    const QString path = TestRun::sourceFolder() + "/tests/ai/service/streams/" + stream + ".jsonl";
    return "dd bs=50 status=none if=" + shellQuoted(path) + "; exit " + QString::number(exitCode);
}

struct CLIProviders : testing::Test {
    /// The answer, or "! " and the failure.
    QString outcome(
        const CLIProvider &provider, const SnapshotHandler &onSnapshot = [](const QString &) { },
        std::stop_token stop = {})
    {
        try {
            return wait(provider.streamCompletion("/help @secret", "Be brief.", onSnapshot, stop));
        } catch (const std::exception &error) {
            return "! " + errorMessage(error);
        }
    }

    StandInAI programs;
};

TEST_F(CLIProviders, GiveTheAnswerOrTheProgramsOwnReason)
{
    const QString message = R"(echo '{"type":"item.completed","item":{"type":"agent_message","text":" SELECT 1 "}}';)";
    const QString complaint = R"(echo '{"type":"error","message":"No: Bearer abc"}';)";
    const std::tuple<CLIProviderKind, QString, QString> cases[] {
        { claude, replay("claude-success"), "SELECT count(*) FROM users;" },
        { claude, replay("claude-retry-after-text"), "DELETE FROM users WHERE id = 1;" },
        { claude, replay("claude-not-logged-in", 1),
          "! AI request failed: Claude CLI: Not logged in · Please run /login" },
        { claude, replay("claude-failure-after-text"),
          "! AI request failed: Claude CLI: API Error: 400 The request failed." },
        { codex, replay("codex-success"), "SELECT count(*) FROM users;" },
        { codex, replay("codex-api-error", 1),
          "! AI request failed: Codex CLI: The requested model 'nope' does not exist." },
        { codex, replay("codex-failure-after-text"),
          "! AI request failed: Codex CLI: Quota exceeded. Check your plan and billing details." },
        { codex, replay("codex-not-logged-in", 1),
          "! AI request failed: Codex CLI: unexpected status 401 Unauthorized: Missing bearer or basic "
          "authentication in header, url: http://localhost/v1/responses" },
        { codex, "echo noise;" + complaint + message, "SELECT 1" },
        { codex, complaint, "! AI request failed: Codex CLI: No: Bearer [REDACTED]" },
        { codex, message + "echo api_key=abc >&2; exit 2", "! Codex CLI exited with code 2: api_key=[REDACTED]" },
        { claude, replay("claude-continued-after-limit"),
          "! AI request failed: The answer was cut off, because it grew too long." },
        { claude, R"(printf '{"type":"result","result":"no line feed"}')", "no line feed" },
        { claude, "echo '[]'", "! Claude CLI: malformed JSONL event returned an invalid response." },
        { claude, "", "! AI request failed: The answer was empty." },
        { claude,
          R"(echo '{"type":"stream_event","event":{"type":"content_block_delta",)"
          R"("delta":{"type":"text_delta","text":"DELETE FROM t"}}}')",
          "! AI request failed: The answer broke off." },
        { claude, "head -c 5000000 /dev/zero", "! The CLI stdout exceeded Brindle's safety limit." },
    };
    for (const auto &[kind, script, expected] : cases) {
        programs.install(rawValue(kind), script);
        EXPECT_EQ(outcome({ kind, "", "" }), expected) << script;
    }
}

TEST_F(CLIProviders, SayWhatTheProgramComplainedOfWhenItsTimeIsUp)
{
    const QString timeOut = "! The CLI request timed out after 3 seconds.";
    const QString lastMessage = timeOut + " The program's last message: ";
    const std::tuple<CLIProviderKind, QString, QString> cases[] {
        { claude, R"(echo '{"type":"system","subtype":"api_retry","error":"denied to Bearer abc"}';)",
          lastMessage + "denied to Bearer [REDACTED]" },
        { codex, R"(echo '{"type":"turn.started"}'; echo note >&2;)", timeOut },
        { claude, "printf 'one\ntwo\n' >&2;", lastMessage + "two" },
    };
    for (const auto &[kind, script, expected] : cases) {
        programs.install(rawValue(kind), script + "sleep 600");
        EXPECT_EQ(outcome({ kind, "", "", std::chrono::seconds(3) }), expected) << script;
    }
}

TEST_F(CLIProviders, TellAnOverloadedServiceFromAWrongSetting)
{
    const std::pair<QString, bool> cases[] {
        { "API Error: 529 Overloaded. This is a server-side issue, usually temporary.", true },
        { "API Error: Request rejected (429) · This request would exceed your rate limit", true },
        { "exceeded retry limit, last status: 429 Too Many Requests", true },
        { "API Error: 400 The request failed.", false },
        { "unexpected status 401 Unauthorized: Missing bearer", false },
    };
    for (const auto &[message, isServicesFault] : cases) {
        programs.install("claude", R"(echo '{"type":"result","is_error":true,"result":")" + message + "\"}'");
        try {
            wait(CLIProvider(claude, "", "").streamCompletion("Who?", "", [](const QString &) { }, {}));
            ADD_FAILURE() << message;
        } catch (const AIError &error) {
            EXPECT_EQ(error.isServicesFault(), isServicesFault) << message;
        }
    }
}

TEST_F(CLIProviders, RunTheProgramsWithoutTheirTools)
{
    const QString report = "echo $CLAUDE_CODE_DISABLE_ATTACHMENTS $CLAUDE_CODE_MAX_RETRIES ${PATH%%:*} > environment;";
    const QString link = TestRun::makeFolder() + "/link";
    QFile::link(programs.install("claude", report + replay("claude-success")), link);
    outcome({ claude, " opus ", ' ' + link + '\n' });
    EXPECT_EQ(programs.arguments().join('|'),
              "--safe-mode|-p|--output-format|stream-json|--tools||--strict-mcp-config|--no-session-persistence|"
              "--system-prompt|Be brief.|--include-partial-messages|--verbose|--model|opus");
    EXPECT_EQ(programs.input(), "User request:\n/help @secret");
    EXPECT_EQ(programs.read("environment"), "1 2 " + QFileInfo(link).path());

    programs.install("codex", R"(ls -d "$9" > folder;)" + replay("codex-success"));
    outcome({ codex, "", "" });
    const QString folder = programs.read("folder");
    EXPECT_EQ(programs.arguments().join(' '),
              "exec --ephemeral --sandbox read-only --ignore-user-config --ignore-rules --skip-git-repo-check -C "
                  + folder
                  + " --disable shell_tool --disable view_image -c web_search=\"disabled\" "
                    "--disable unbounded_connection_retries --json -");
    EXPECT_EQ(programs.input(), "System instructions:\nBe brief.\n\nUser request:\n/help @secret");
    EXPECT_FALSE(QFile::exists(folder));

    for (const QString &model : { QString(257, 'm'), QString("a\tb") })
        EXPECT_TRUE(outcome({ codex, model, "" }).startsWith("! Model identifiers must"));
}

TEST_F(CLIProviders, StreamWhileTheProgramRunsAndEndItsGroupAtAStop)
{
    programs.install("claude", R"(sleep 600 & echo $$ $! > pids
echo '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":"SEL"}}}'; wait)");
    std::stop_source source;
    QStringList snapshots;
    const auto stopAtFirst = [&](const QString &text) {
        snapshots << text;
        source.request_stop();
    };
    EXPECT_EQ(outcome({ claude, "", "" }, stopAtFirst, source.get_token()), "! The CLI request was cancelled.");
    EXPECT_THAT(snapshots, ElementsAre("SEL"));
    for (const QString &pid : programs.read("pids").split(' '))
        EXPECT_TRUE(eventually([&pid] { return isProcessGone(pid); }));
}

TEST_F(CLIProviders, SayWhetherTheProgramIsThereAndSuitable)
{
    const QString notFound = "Claude CLI was not found. Install it or choose its executable in Settings.";
    AIService service;
    const auto status
        = [&service](bool forceRefresh) { return *wait(service.cliStatus(AIProviderType::claudeCLI, forceRefresh)); };
    EXPECT_EQ(status(false), CLIProviderStatus { .message = notFound });

    const QString path = programs.install("claude", "");
    EXPECT_FALSE(status(false).isAvailable);
    for (const bool forceRefresh : { true, false, false })
        EXPECT_EQ(status(forceRefresh), (CLIProviderStatus { true, path, "1.2.3" }));
    for (const QString &manualPath : { QString("claude"), programs.folder(), path + "-old" })
        EXPECT_EQ(outcome({ claude, "", manualPath }), "! " + notFound);

    programs.install("claude", "",
                     "--safe-mode --output-format --tools --no-session-persistence --system-prompt --model");
    const QString tooOld = "Claude CLI is missing required options: --strict-mcp-config, --include-partial-messages. "
                           "Update the CLI and try again.";
    EXPECT_EQ(status(true), (CLIProviderStatus { false, path, "1.2.3", tooOld }));
    EXPECT_EQ(outcome({ claude, "", "" }), "! " + tooOld);
    EXPECT_EQ(wait(service.cliStatus(AIProviderType::openai, true)), std::nullopt);
}

}
