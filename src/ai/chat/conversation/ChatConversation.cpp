#include "ai/chat/conversation/ChatConversation.h"

#include "ai/service/AIError.h"
#include "ai/service/AIService.h"
#include "platform/waiting/Await.h"

#include <QRegularExpression>

using Phase = AIInlineExecutionState::Phase;

ChatConversation::ChatConversation(AIService &service, AIAssistantContext &context, ChatQueryRunner executeQuery)
    : m_service(service),
      m_context(context),
      m_executeQuery(std::move(executeQuery))
{
    connect(&context, &AIAssistantContext::runNoted, this, &ChatConversation::noteRun);
}

bool ChatConversation::sendMessage(const QString &text, bool isAboutQuery)
{
    const QString prompt = text.trimmed();
    if (m_isLoading || prompt.isEmpty())
        return false;
    const AIRequest request = makeRequest(prompt, isAboutQuery);
    m_messages << ChatMessage { ChatMessage::Role::user, prompt }
               << ChatMessage { ChatMessage::Role::assistant, {}, m_context.databaseType() };
    m_messages.last().isGrowing = true;
    emit messageCountChanged();
    setLoading(true);
    launch(generateResponse(request, m_generation.begin()));
    return true;
}

AIRequest ChatConversation::makeRequest(const QString &prompt, bool isAboutQuery) const
{
    using enum AIRequest::RequestType;
    constexpr qsizetype schemaBudget = 24000;
    // Not a table "fixtures" or a prefix.
    static const QRegularExpression wordFix(R"(\bfix(e[sd]|ing)?\b)", QRegularExpression::CaseInsensitiveOption);
    const auto mentions = [&prompt](const char *word) { return prompt.contains(word, Qt::CaseInsensitive); };
    const QString &currentSQL = m_context.currentSQL();

    AIRequest request { prompt };
    if (m_context.lastError() && prompt.contains(wordFix))
        request.requestType = fixError;
    else if (mentions("explain") && !currentSQL.isEmpty())
        request.requestType = explainQuery;
    else if (mentions("optimiz"))
        request.requestType = optimizeQuery;
    // The history does not hold what the user changed before running it.
    const bool isAboutFailure = m_context.lastError() && (mentions("fail") || mentions("error"));
    if (isAboutQuery || isAboutFailure || request.requestType != textToSQL) {
        if (!currentSQL.isEmpty())
            request.currentQuery = currentSQL;
        request.queryError = m_context.lastError();
    }
    request.schemaContext = m_context.schemaContextForPrompt(prompt, schemaBudget);
    for (const ChatMessage &earlier : m_messages)
        request.conversation << earlier.remembered();
    return request;
}

QCoro::Task<> ChatConversation::generateResponse(AIRequest request, std::stop_token stop)
{
    const int session = m_context.session();
    bool hasBegun = false;
    // The end of this conversation stops the token too.
    const auto showPartial = [this, stop, &hasBegun](const QString &text) {
        if (stop.stop_requested())
            return;
        hasBegun = true;
        // The JSON of a chart is not for reading.
        m_messages.last().content = AIChartEnvelope::textBeside(text);
        emit messageChanged(m_messages.size() - 1);
    };
    ChatMessage answer = m_messages.last();
    try {
        answer.setAnswer(co_await awaitFor(this, m_service.streamResponse(request, answer.dialect, showPartial, stop)));
    } catch (const std::exception &error) {
        answer.content = "Error: " + errorMessage(error);
        answer.isError = true;
        const auto *reason = dynamic_cast<const AIError *>(&error);
        answer.pointsToSettings = !hasBegun && !(reason && reason->isServicesFault());
    }
    if (stop.stop_requested())
        co_return;
    answer.isGrowing = false;
    // A query of the growing answer may have been run already.
    answer.execution = m_messages.last().execution;
    answer.failedRun = m_messages.last().failedRun;
    m_messages.last() = answer;
    emit messageChanged(m_messages.size() - 1);
    setLoading(false);
    // On another server the same query would draw other data under the old question.
    if (answer.shouldAutoRunChart() && m_context.session() == session)
        startInlineQuery(answer.id, answer.query->code);
}

void ChatConversation::stopGeneration()
{
    if (!m_isLoading)
        return;
    m_generation.stop();
    if (m_messages.last().content.trimmed().isEmpty()) {
        m_messages.removeLast();
        emit messageCountChanged();
    }
    setLoading(false);
}

void ChatConversation::cancelAllWork()
{
    stopGeneration();
    for (const auto &[messageID, run] : std::exchange(m_runs, {}))
        setExecution(messageID, {});
}

void ChatConversation::startNewConversation()
{
    cancelAllWork();
    m_messages.clear();
    emit messageCountChanged();
}

void ChatConversation::startInlineQuery(const QUuid &messageID, const QString &sql)
{
    setExecution(messageID, { Phase::running, sql });
    m_context.noteRun(sql);
    launch(runInlineQuery(messageID, sql, m_runs[messageID].begin()));
}

QCoro::Task<> ChatConversation::runInlineQuery(QUuid messageID, QString sql, std::stop_token stop)
{
    AIInlineExecutionState outcome;
    try {
        const QueryResult result = co_await awaitFor(this, m_executeQuery(sql, stop));
        outcome = { Phase::success, sql, CellResult::from(result) };
    } catch (const std::exception &error) {
        outcome = { Phase::failure, sql, CellResult::failure(errorMessage(error)) };
    }
    if (stop.stop_requested())
        co_return;
    if (outcome.phase == Phase::failure)
        m_context.noteRun(sql, outcome.result.error);
    m_runs.erase(messageID);
    setExecution(messageID, outcome);
}

void ChatConversation::stopInlineQuery(const QUuid &messageID)
{
    m_runs.erase(messageID);
    setExecution(messageID, {});
}

void ChatConversation::noteRun(const QString &sql, const std::optional<QString> &error)
{
    const auto proposal = std::find_if(m_messages.rbegin(), m_messages.rend(),
                                       [&sql](const ChatMessage &message) { return message.proposes(sql); });
    if (proposal != m_messages.rend())
        proposal->failedRun = error ? std::optional(FailedRun { sql, *error }) : std::nullopt;
}

void ChatConversation::setExecution(const QUuid &messageID, const AIInlineExecutionState &execution)
{
    const auto message = std::ranges::find(m_messages, messageID, &ChatMessage::id);
    if (message == m_messages.end())
        return;
    message->execution = execution;
    emit messageChanged(message - m_messages.begin());
}

void ChatConversation::setLoading(bool isLoading)
{
    m_isLoading = isLoading;
    emit loadingChanged();
}
