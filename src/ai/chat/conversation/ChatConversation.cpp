#include "ai/chat/conversation/ChatConversation.h"

#include "ai/chat/conversation/BareStatements.h"
#include "ai/service/AIError.h"
#include "ai/service/AIService.h"
#include "ai/service/context/AIContextBuilder.h"
#include "platform/waiting/Await.h"

#include <QRegularExpression>

using Phase = AIInlineExecutionState::Phase;

ChatConversation::ChatConversation(AIService &service, AIAssistantContext &context, ChatQueryRunner executeQuery)
    : m_service(service),
      m_context(context),
      m_executeQuery(std::move(executeQuery))
{
    connect(&context, &AIAssistantContext::runNoted, this, &ChatConversation::noteRun);
    connect(&context, &AIAssistantContext::changed, this, &ChatConversation::nameOtherConnections);
}

bool ChatConversation::sendMessage(const QString &text, bool bringsLastQuery)
{
    const QString prompt = text.trimmed();
    if (m_isLoading || prompt.isEmpty())
        return false;
    const AIRequest request = makeRequest(prompt, bringsLastQuery);
    for (const auto &[role, content] :
         { std::pair(ChatMessage::Role::user, prompt), { ChatMessage::Role::assistant, {} } })
        m_messages << ChatMessage { role, content, m_context.databaseType(), m_context.connection() };
    m_messages[m_messages.size() - 2].bringsLastQuery = request.currentQuery.has_value();
    m_messages.last().extent = AnswerExtent::growing;
    emit messageCountChanged();
    setLoading(true);
    launch(generateResponse(request, m_generation.begin()));
    return true;
}

FailedRun ChatConversation::toldRun(const QString &sql, const QString &error, DatabaseType dialect)
{
    const QString told = m_hiddenTexts.hideIn(sql, dialect, m_context.schema());
    return { told, AIContextBuilder::errorForModel(m_hiddenTexts.hideInError(error, told), told) };
}

AIRequest ChatConversation::makeRequest(const QString &prompt, bool bringsLastQuery)
{
    using enum AIRequest::RequestType;
    // Not a table "fixtures" or a prefix.
    static const QRegularExpression wordFix(R"(\bfix(e[sd]|ing)?\b)", QRegularExpression::CaseInsensitiveOption);
    const auto mentions = [&prompt](const char *word) { return prompt.contains(word, Qt::CaseInsensitive); };

    AIRequest request { prompt };
    // The history does not hold what the user changed before running it.
    if (bringsLastQuery && !m_context.currentSQL().isEmpty()) {
        const std::optional<QString> &error = m_context.lastError();
        const FailedRun run = toldRun(m_context.currentSQL(), error.value_or(""), m_context.databaseType());
        request.currentQuery = run.sql;
        if (error)
            request.queryError = run.error;
    }
    if (request.queryError && prompt.contains(wordFix))
        request.requestType = fixError;
    else if (mentions("explain"))
        request.requestType = explainQuery;
    else if (request.currentQuery && mentions("optimiz"))
        request.requestType = optimizeQuery;
    for (const ChatMessage &earlier : m_messages) {
        if (earlier.connection == m_context.connection())
            request.conversation << earlier.remembered();
    }
    // A follow-up question is about the tables of the first.
    QString said;
    for (const AIConversationMessage &turn : std::as_const(request.conversation))
        said += turn.content + '\n';
    request.schemaContext = m_context.schemaContextFor(prompt + '\n' + request.currentQuery.value_or(""), said);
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
        ChatMessage &answer = m_messages.last();
        answer.told = text;
        answer.content = m_hiddenTexts.putBackIn(
            withStatementsFenced(AIChartEnvelope::textBeside(text), answer.dialect), answer.dialect);
        emit messageChanged(m_messages.size() - 1);
    };
    std::optional<AIResponse> response;
    QString failure;
    bool isServicesFault = false;
    try {
        const DatabaseType dialect = m_messages.last().dialect;
        response = co_await awaitFor(this, m_service.streamResponse(request, dialect, showPartial, stop));
    } catch (const std::exception &error) {
        failure = errorMessage(error);
        const auto *reason = dynamic_cast<const AIError *>(&error);
        isServicesFault = reason && reason->isServicesFault();
    }
    if (stop.stop_requested())
        co_return;
    ChatMessage &answer = m_messages.last();
    response ? answer.setAnswer(*response, m_hiddenTexts) : answer.breakOff(failure);
    answer.pointsToSettings = !response && !hasBegun && !isServicesFault;
    const bool isReturned = !response && !hasBegun;
    if (isReturned)
        m_messages[m_messages.size() - 2].told.clear(); // or it would be sent twice
    const ChatMessage ended = answer, question = m_messages[m_messages.size() - 2];
    emit messageChanged(m_messages.size() - 1);
    setLoading(false);
    if (isReturned)
        emit questionReturned(question.content, question.bringsLastQuery);
    // On another server the same query would draw other data under the old question.
    if (ended.shouldAutoRunChart() && m_context.session() == session)
        startInlineQuery(ended.id, ended.query->code);
}

void ChatConversation::stopGeneration()
{
    if (!m_isLoading)
        return;
    m_generation.stop();
    if (m_messages.last().content.trimmed().isEmpty()) {
        m_messages.removeLast();
        emit messageCountChanged();
    } else {
        m_messages.last().breakOff("You stopped it.");
        emit messageChanged(m_messages.size() - 1);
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
    m_hiddenTexts = {}; // or a mark that the model makes up could become a text of long ago
    emit messageCountChanged();
}

void ChatConversation::startInlineQuery(const QUuid &messageID, const QString &sql)
{
    m_runs[messageID] = std::make_unique<UserRun>();
    UserRun *run = m_runs[messageID].get();
    const AIInlineExecutionState execution { .phase = Phase::running,
                                             .code = sql,
                                             .connection = m_context.connection() };
    setExecution(messageID, execution);
    connect(run, &UserRun::phaseChanged, this, [this, messageID, run, execution] {
        AIInlineExecutionState delayed = execution;
        delayed.delay = run->delay();
        setExecution(messageID, delayed);
    });
    m_context.noteRun(sql);
    launch(runInlineQuery(messageID, execution, run));
}

QCoro::Task<> ChatConversation::runInlineQuery(QUuid messageID, AIInlineExecutionState execution, UserRun *run)
{
    RunReport<QueryResult> report;
    try {
        report = co_await awaitFor(run, m_executeQuery(*run, execution.code));
    } catch (const std::exception &error) {
        report.message = errorMessage(error);
    }
    m_runs.erase(messageID);
    if (report.end == RunEnd::stopped)
        co_return setExecution(messageID, {});
    execution.phase = report.answer ? Phase::success : Phase::failure;
    execution.result = report.answer ? CellResult::from(*report.answer) : CellResult::failure(report.message);
    if (!report.answer)
        m_context.noteRun(execution.code, report.message);
    setExecution(messageID, execution);
}

void ChatConversation::stopInlineQuery(const QUuid &messageID)
{
    if (const auto run = m_runs.find(messageID); run != m_runs.end())
        run->second->stop();
}

void ChatConversation::noteRun(const QString &sql, const std::optional<QString> &error)
{
    const auto proposal = std::find_if(m_messages.rbegin(), m_messages.rend(),
                                       [&sql](const ChatMessage &message) { return message.proposes(sql); });
    if (proposal != m_messages.rend())
        proposal->failedRun = error ? std::optional(toldRun(sql, *error, proposal->dialect)) : std::nullopt;
}

void ChatConversation::setExecution(const QUuid &messageID, const AIInlineExecutionState &execution)
{
    const auto message = std::ranges::find(m_messages, messageID, &ChatMessage::id);
    if (message == m_messages.end())
        return;
    message->execution = execution;
    nameConnections(*message);
    emit messageChanged(message - m_messages.begin());
}

bool ChatConversation::nameConnections(ChatMessage &message) const
{
    const AskedConnection &open = m_context.connection();
    const auto nameOf = [&open](const AskedConnection &other) {
        return other.name == open.name && other != open ? other.name + " (another of this name)" : other.name;
    };
    const bool isElsewhere = m_context.isConnected() && message.connection != open;
    AIInlineExecutionState &run = message.execution;
    const bool ranElsewhere
        = run.phase != Phase::idle && m_context.isConnected() && (isElsewhere || run.connection != open);
    const QString about = isElsewhere ? nameOf(message.connection) : QString();
    const QString ranOn = ranElsewhere ? nameOf(run.connection) : QString();
    const bool isNew = about != message.elsewhere || ranOn != run.elsewhere;
    message.elsewhere = about;
    run.elsewhere = ranOn;
    return isNew;
}

void ChatConversation::nameOtherConnections()
{
    for (qsizetype index = 0; index < m_messages.size(); ++index) {
        if (nameConnections(m_messages[index]))
            emit messageChanged(index);
    }
}

void ChatConversation::setLoading(bool isLoading)
{
    m_isLoading = isLoading;
    emit loadingChanged();
}
