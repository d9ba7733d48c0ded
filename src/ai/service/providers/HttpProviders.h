#pragma once

#include "ai/service/providers/AIProvider.h"
#include "ai/service/providers/StreamedEvent.h"
#include "net/HttpRequest.h"

/// A model behind an address, which answers one POST with a stream of JSON lines.
class HttpProvider : public AIProvider {
public:
    struct Access {
        QString endpoint;
        QString model;
        QString apiKey;
        /// The longest silence of the server.
        std::chrono::milliseconds timeout;
    };

    explicit HttpProvider(Access access) : m_access(std::move(access)) { }

    QCoro::Task<QString> streamCompletion(QString prompt, QString systemPrompt, SnapshotHandler onSnapshot,
                                          std::stop_token stop) const final;

protected:
    /// With its address, headers and body.
    virtual HttpRequest request(const QString &prompt, const QString &systemPrompt) const = 0;
    /// The JSON in a line, or nothing. Most servers send events, of which only "data:" matters.
    virtual QByteArray payload(const QByteArray &line) const;
    /// What the event adds to the answer.
    virtual std::optional<QString> piece(const StreamedEvent &event) const = 0;
    /// The service's own word for why the answer ends here.
    virtual std::optional<QString> stopReason(const StreamedEvent &event) const = 0;
    /// The mark without which an answer is not whole. "[DONE]" is one too.
    virtual bool endsAnswer(const StreamedEvent &event) const = 0;
    /// What the event adds to the words in which the model or its service refuses.
    virtual std::optional<QString> pieceOfRefusal(const StreamedEvent &) const { return std::nullopt; }
    /// Why the status was not 200.
    virtual QString reasonOf(const HttpResponse &response) const;

    const Access m_access;

private:
    std::optional<QString> errorIn(const StreamedEvent &event) const;
};

class AnthropicProvider final : public HttpProvider {
public:
    using HttpProvider::HttpProvider;

private:
    HttpRequest request(const QString &prompt, const QString &systemPrompt) const override;
    std::optional<QString> piece(const StreamedEvent &event) const override;
    std::optional<QString> stopReason(const StreamedEvent &event) const override
    {
        return event.text("/delta/stop_reason");
    }
    bool endsAnswer(const StreamedEvent &event) const override { return event.text("/type") == "message_stop"; }
    std::optional<QString> pieceOfRefusal(const StreamedEvent &event) const override
    {
        return event.text("/delta/stop_details/explanation");
    }
};

/// Also every other server that speaks this protocol.
class OpenAIProvider final : public HttpProvider {
public:
    /// Many models refuse an effort that others take, so it is named only for a model that is known to take it.
    OpenAIProvider(Access access, std::optional<QString> reasoningEffort)
        : HttpProvider(std::move(access)),
          m_reasoningEffort(std::move(reasoningEffort))
    {
    }

private:
    HttpRequest request(const QString &prompt, const QString &systemPrompt) const override;
    std::optional<QString> piece(const StreamedEvent &event) const override;
    std::optional<QString> stopReason(const StreamedEvent &event) const override
    {
        return event.text("/choices/0/finish_reason");
    }
    /// Some servers send an empty reason with every piece.
    bool endsAnswer(const StreamedEvent &event) const override { return !stopReason(event).value_or("").isEmpty(); }
    std::optional<QString> pieceOfRefusal(const StreamedEvent &event) const override
    {
        return event.text("/choices/0/delta/refusal");
    }

    std::optional<QString> m_reasoningEffort;
};

class OllamaProvider final : public HttpProvider {
public:
    using HttpProvider::HttpProvider;

private:
    HttpRequest request(const QString &prompt, const QString &systemPrompt) const override;
    QByteArray payload(const QByteArray &line) const override { return line.trimmed(); }
    std::optional<QString> piece(const StreamedEvent &event) const override { return event.text("/response"); }
    std::optional<QString> stopReason(const StreamedEvent &event) const override { return event.text("/done_reason"); }
    bool endsAnswer(const StreamedEvent &event) const override { return event.isTrue("/done"); }
    QString reasonOf(const HttpResponse &response) const override;
};
