#include "ai/chat/conversation/ChatMessage.h"

#include "ai/chat/conversation/BareStatements.h"
#include "ai/chat/conversation/WholeStatements.h"

#include <QRegularExpression>

namespace {

using Phase = AIInlineExecutionState::Phase;

constexpr QLatin1String fence("```");

/// No fence, or one around it all that leaves only the query when it is taken away.
bool isUndivided(const QString &text)
{
    static const QRegularExpression opening(R"(^```(sql|mongodb)?\s)");
    const QString answer = text.trimmed();
    const qsizetype fences = answer.count(fence);
    return fences == 0 || (fences == 2 && answer.contains(opening) && answer.endsWith(fence));
}

QString withIntervalsFixedInFences(const QString &text)
{
    QStringList pieces = text.split(fence);
    for (qsizetype index = 1; index < pieces.size(); index += 2)
        pieces[index] = fixPostgreSQLIntervalSyntax(pieces[index]);
    return pieces.join(fence);
}

}

void ChatMessage::setAnswer(const AIResponse &response, const HiddenTexts &hiddenTexts)
{
    extent = AnswerExtent::whole;
    told = response.text;
    content = hiddenTexts.putBackIn(withStatementsFenced(told, dialect), dialect);
    chart = response.chart;
    if (chart && chart->title)
        chart->title = hiddenTexts.putBackIn(*chart->title, dialect);
    if (!response.generatedSQL)
        return;
    const QString code = hiddenTexts.putBackInQuery(*response.generatedSQL, dialect);
    auto language = chart || isUndivided(content) ? detectQueryLanguage(code, dialect) : std::nullopt;
    if (chart && !language)
        language = codeBlockLanguage({}, dialect);

    if (language) {
        content = chart ? hiddenTexts.putBackIn(AIChartEnvelope::textBeside(told), dialect) : QString();
        if (doubtAbout(code, *language, dialect).isEmpty())
            query.emplace(code, *language, dialect);
        else
            content += "\n\n" + fence + '\n' + code + '\n' + fence;
    } else if (code.isEmpty()) {
        content = "No response generated.";
    } else if (dialect == DatabaseType::postgresql) {
        content = withIntervalsFixedInFences(content);
    }
}

void ChatMessage::breakOff(const QString &reason)
{
    extent = AnswerExtent::brokenOff;
    failure = (content.trimmed().isEmpty() ? "Error: " : "This answer is not complete. ") + reason;
    // A fence of ours does not tell that the statement has ended, but a semicolon does.
    if (!told.contains(fence) && !told.trimmed().endsWith(';') && content.trimmed().endsWith(fence))
        content = content.trimmed().chopped(fence.size());
}

QString ChatMessage::executionStatusText() const
{
    if (!query)
        return {};
    const QString advice = " cannot run in chat. Review it, then click Insert to open it in the editor.";
    if (!query->isRunnable)
        return (query->language == AIQueryLanguage::sql && query->safety >= StatementSafety::moderate
                    ? "For safety, this data-changing statement"
                    : "This command")
            + advice;

    const qint64 rows = execution.result.rows->count();
    switch (execution.phase) {
    case Phase::idle:
    case Phase::running: // or the card would jump away from under the pointer
        return query->safety == StatementSafety::safe
            ? "I prepared a read-only query for this request. Click Run to execute it and view the results here."
            : "I prepared a query for this request. Click Run to execute it read-only and view the results here.";
    case Phase::failure:
        return "The query could not be completed. Review the error below, then edit the query or try again.";
    case Phase::success: break;
    }
    if (rows == 0)
        return "The query completed successfully but returned no rows.";
    if (rows >= mostChatRows)
        return "The query completed successfully. The first " + QString::number(mostChatRows)
            + " rows are shown below.";
    return "The query completed successfully. " + QString::number(rows) + (rows == 1 ? " row is" : " rows are")
        + " shown below.";
}

QList<AIConversationMessage> ChatMessage::remembered() const
{
    QList<AIConversationMessage> turns;
    if (const QString words = told.trimmed(); !words.isEmpty())
        turns << AIConversationMessage { role, words };
    if (failedRun) {
        const QString failed = query ? "That query" : "I ran this query:\n" + failedRun->sql + "\n\nIt";
        // A note of the model's own would teach it to write such notes.
        turns << AIConversationMessage { Role::user, failed + " failed with error:\n" + failedRun->error };
    }
    return turns;
}

bool ChatMessage::proposes(const QString &sql) const
{
    if (role == Role::user)
        return false;
    return query ? sql.contains(query->code) : !sql.isEmpty() && content.contains(sql.trimmed());
}
