#include "ai/service/providers/HttpProviders.h"

#include "ai/service/AIError.h"
#include "platform/text/Characters.h"
#include "platform/text/Redaction.h"

#include <bit>

/// Throws unless the model stopped because its answer was whole, which half a DELETE does not show.
static void throwIfUnfinished(const QString &stopReason, const QString &refusal)
{
    static const QStringList whole { "stop",       "end_turn",      "stop_sequence", "eos",     "eos_token",
                                     "tool_calls", "function_call", "tool_use",      "complete" };
    static const QStringList tooLong { "length", "max_tokens", "model_length", "model_context_window_exceeded" };
    static const QStringList refused { "content_filter", "refusal" };
    if (stopReason.isEmpty() || whole.contains(stopReason, Qt::CaseInsensitive))
        return;
    if (tooLong.contains(stopReason, Qt::CaseInsensitive))
        throw AIError::cutOff();
    if (!refused.contains(stopReason, Qt::CaseInsensitive))
        throw AIError::brokenOff();
    throw refusal.isEmpty() ? AIError::serviceFailed("The service refused to finish the answer.")
                            : AIError::refused(refusal);
}

/// In tokens, with room for the answer. Ollama loads the model anew for each size, so there are few.
static qsizetype contextSize(const QString &prompt, const QString &systemPrompt)
{
    constexpr qsizetype bytesOfToken = 3; // in English and SQL it is rather four
    constexpr qsizetype answer = 4096;
    constexpr qsizetype smallest = 8192;
    const qsizetype needed = (prompt.toUtf8().size() + systemPrompt.toUtf8().size()) / bytesOfToken + answer;
    return std::max(smallest, qsizetype(std::bit_ceil(size_t(needed))));
}

static Json message(const char *role, const QString &content) { return { { "role", role }, { "content", content } }; }

QCoro::Task<QString> HttpProvider::streamCompletion(QString prompt, QString systemPrompt, SnapshotHandler onSnapshot,
                                                    std::stop_token stop) const
{
    HttpRequest post = request(prompt, systemPrompt);
    if (post.url.host().isEmpty() || (post.url.scheme() != "http" && post.url.scheme() != "https"))
        throw AIError::requestFailed("Invalid endpoint URL: " + redactSecrets(m_access.endpoint));
    post.method = "POST";
    post.headers.emplaceBack("Content-Type", "application/json");
    post.timeout = m_access.timeout;

    constexpr auto endMarker = "[DONE]";
    constexpr qsizetype longestAnswer = 4 << 20;
    QString answer, refusal;
    bool hasEnded = false;
    post.onLine = [&](const QByteArray &line) {
        const QByteArray json = payload(line);
        hasEnded |= json == endMarker;
        if (json.isEmpty() || json == endMarker)
            return;
        const auto event = StreamedEvent::parse(json);
        if (!event)
            throw AIError::invalidResponse();
        if (const auto error = errorIn(*event))
            throw AIError::serviceFailed(*error);
        refusal += pieceOfRefusal(*event).value_or("");
        throwIfUnfinished(stopReason(*event).value_or(""), refusal);
        hasEnded |= endsAnswer(*event);
        if (const QString more = piece(*event).value_or(""); !more.isEmpty())
            onSnapshot(answer += more);
        if (answer.size() > longestAnswer)
            throw AIError::cutOff();
    };
    HttpResponse response;
    try {
        response = co_await post.send(stop);
    } catch (const HttpError &error) {
        if (error.isTimeOut())
            throw AIError::timedOut(error);
        throw;
    }
    if (response.status == 429 || response.status >= 500)
        throw AIError::serviceFailed(reasonOf(response));
    if (response.status != 200)
        throw AIError::requestFailed(reasonOf(response));
    if (!refusal.isEmpty())
        throw AIError::refused(refusal);
    // A gateway that gives up ends its reply properly too, and half a DELETE may lack its WHERE.
    if (!hasEnded && !answer.isEmpty())
        throw HttpError::brokenOff(post.url.host(), "Connection closed");
    co_return answer;
}

QByteArray HttpProvider::payload(const QByteArray &line) const
{
    if (line.startsWith('{')) // an error that a server sends in place of the stream
        return line;
    return line.startsWith("data:") ? line.mid(5).trimmed() : QByteArray();
}

QString HttpProvider::reasonOf(const HttpResponse &response) const
{
    const auto event = StreamedEvent::parse(response.body);
    const auto reason = event ? errorIn(*event) : std::nullopt;
    return "HTTP " + QString::number(response.status) + (reason ? ": " + *reason : "");
}

std::optional<QString> HttpProvider::errorIn(const StreamedEvent &event) const
{
    constexpr int longestMessage = 500;
    // Local servers take any key, and hiding one like "x" would garble the message.
    constexpr int shortestRealKey = 8;
    auto error = event.text("/error/message");
    // Some servers send the error itself, not an object around it. No piece of an answer has a text there.
    if (!error && !(error = event.text("/error")) && !(error = event.text("/message")))
        return std::nullopt;
    // Ollama passes on what the program behind it said, as that wrote it.
    if (const auto inner = StreamedEvent::parse(error->toUtf8()))
        error = inner->text("/error/message").value_or(*error);
    // A server may quote the key that it refuses, in a form that no pattern knows.
    if (m_access.apiKey.size() >= shortestRealKey)
        error->replace(m_access.apiKey, "[REDACTED]");
    return firstCharacters(redactSecrets(*error), longestMessage);
}

HttpRequest AnthropicProvider::request(const QString &prompt, const QString &systemPrompt) const
{
    constexpr int mostTokens = 32'000; // what the model thinks counts too
    return { .url = m_access.endpoint,
             .headers = { { "x-api-key", m_access.apiKey.toUtf8() }, { "anthropic-version", "2023-06-01" } },
             .body = jsonBytes({ { "model", m_access.model },
                                 { "max_tokens", mostTokens },
                                 { "system", systemPrompt },
                                 { "messages", Json::array({ message("user", prompt) }) },
                                 { "stream", true } }) };
}

std::optional<QString> AnthropicProvider::piece(const StreamedEvent &event) const
{
    const bool isText = event.text("/type") == "content_block_delta" && event.text("/delta/type") == "text_delta";
    return isText ? event.text("/delta/text") : std::nullopt;
}

HttpRequest OpenAIProvider::request(const QString &prompt, const QString &systemPrompt) const
{
    Json body { { "model", m_access.model },
                { "messages", Json::array({ message("system", systemPrompt), message("user", prompt) }) },
                { "stream", true } };
    setOptionalField(body, "reasoning_effort", m_reasoningEffort);
    HttpRequest post { .url = m_access.endpoint + "/chat/completions", .body = jsonBytes(body) };
    if (!m_access.apiKey.isEmpty())
        post.headers.emplaceBack("Authorization", "Bearer " + m_access.apiKey.toUtf8());
    return post;
}

std::optional<QString> OpenAIProvider::piece(const StreamedEvent &event) const
{
    return event.joinedText("/choices/0/delta/content");
}

HttpRequest OllamaProvider::request(const QString &prompt, const QString &systemPrompt) const
{
    return { .url = m_access.endpoint + "/api/generate",
             .body = jsonBytes({ { "model", m_access.model },
                                 { "prompt", prompt },
                                 { "system", systemPrompt },
                                 { "stream", true },
                                 { "truncate", false }, // a model that takes less than this says so
                                 { "options", { { "num_ctx", contextSize(prompt, systemPrompt) } } } }) };
}

QString OllamaProvider::reasonOf(const HttpResponse &response) const
{
    if (response.status == 404)
        return "Model '" + m_access.model + "' not found. Run: ollama pull " + m_access.model;
    if (response.status == 400 && response.body.contains("context"))
        return "Model '" + m_access.model
            + "' has no room for the schema and the conversation. Choose one that takes more. "
            + HttpProvider::reasonOf(response);
    return HttpProvider::reasonOf(response);
}
