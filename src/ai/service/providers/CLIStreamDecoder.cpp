#include "ai/service/providers/CLIStreamDecoder.h"

#include "ai/service/AIError.h"
#include "platform/process/CLIProcess.h"
#include "platform/text/Redaction.h"

#include <QRegularExpression>

/// The programs pass on the status that their service answered.
static AIError failure(const QString &message)
{
    static const QRegularExpression servicesFault(R"((API Error: (Request rejected \()?|status:? )(429|5\d\d)\b)");
    return message.contains(servicesFault) ? AIError::serviceFailed(message) : AIError::requestFailed(message);
}

QStringList CLIStreamDecoder::append(const QByteArray &chunk)
{
    QList<QByteArray> lines = (m_unfinishedLine + chunk).split('\n');
    m_unfinishedLine = lines.takeLast();
    QStringList snapshots;
    for (const QByteArray &line : lines) {
        const QString before = m_text;
        readLine(line);
        if (m_text != before)
            snapshots << m_text;
    }
    return snapshots;
}

QString CLIStreamDecoder::finish(const ChildProcess::Result &result)
{
    readLine(std::exchange(m_unfinishedLine, {}));
    const QString name = displayName(m_kind);
    if (m_failure)
        throw failure(name + ": " + redactSecrets(*m_failure));
    if (result.exitCode != 0) {
        const QString reason = m_warning.value_or("") + '\n' + QString::fromUtf8(result.standardError);
        throw CLIProviderError::commandFailed(name, result.exitCode, redactSecrets(reason.trimmed()));
    }
    if (m_isCutOff)
        throw AIError::cutOff();
    const QString answer = m_text.trimmed();
    if (!answer.isEmpty() && !m_isWhole)
        throw AIError::brokenOff();
    if (!answer.isEmpty())
        return answer;
    if (m_warning)
        throw failure(name + ": " + redactSecrets(*m_warning));
    if (m_hasMalformedLine)
        throw CLIProviderError::invalidOutput(name + ": malformed JSONL event");
    throw AIError::empty();
}

QString CLIStreamDecoder::lastComplaint(const QString &standardError) const
{
    // A program that has begun its events complains there, and stderr holds only notes.
    const QString words = m_hasEvents ? QString() : standardError.trimmed().section('\n', -1);
    return redactSecrets(m_failure.value_or(m_warning.value_or(words)));
}

void CLIStreamDecoder::readLine(const QByteArray &line)
{
    if (line.trimmed().isEmpty())
        return;
    const auto event = StreamedEvent::parse(line);
    if (!event || !event->text("/type")) {
        m_hasMalformedLine = true;
        return;
    }
    m_hasEvents = true;
    if (m_kind == CLIProviderKind::claude)
        readClaudeEvent(*event);
    else
        readCodexEvent(*event);
}

void CLIStreamDecoder::readClaudeEvent(const StreamedEvent &event)
{
    const auto type = event.text("/type");
    if (type == "stream_event") {
        const auto step = event.text("/event/type");
        // After a failed attempt the program begins its answer again.
        if (step == "message_start") {
            m_text.clear();
            m_warning.reset();
        } else if (step == "content_block_delta" && event.text("/event/delta/type") == "text_delta") {
            m_text += event.text("/event/delta/text").value_or("");
        } else if (event.text("/event/delta/stop_reason") == "max_tokens") {
            m_isCutOff = true;
        }
    } else if (event.text("/subtype") == "api_retry") {
        m_warning = event.text("/error");
    } else if (type == "result") {
        m_isWhole = true;
        const QString result = event.text("/result").value_or("");
        if (event.isTrue("/is_error"))
            m_failure = result.isEmpty() ? "Claude CLI failed" : result;
        else if (!result.isEmpty())
            m_text = result;
    }
}

void CLIStreamDecoder::readCodexEvent(const StreamedEvent &event)
{
    const QString withoutReason = "Codex CLI failed";
    const auto type = event.text("/type");
    if (type == "turn.failed" || type == "error") {
        (type == "error" ? m_warning : m_failure)
            = event.text("/error/message").value_or(event.text("/message").value_or(withoutReason));
    } else if (type == "item.completed") {
        const auto item = event.text("/item/type");
        const QString text = event.text("/item/text").value_or("");
        if (item == "error") {
            m_warning = event.text("/item/message").value_or(withoutReason);
        } else if (item == "agent_message" && !text.isEmpty()) {
            m_text = text;
            m_isWhole = true;
            m_warning.reset();
        }
    }
}
