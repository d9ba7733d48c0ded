#include "bridge/tools/ToolCall.h"

#include "wire/MCPServerConfig.h"

void CallEnd::request(const MCPError &why)
{
    if (!reason)
        reason = why;
    stop.request_stop();
}

QString ToolCall::requiredText(const QString &name) const
{
    const auto text = argument<QString>(name);
    if (!text)
        throw ToolError::missing(name);
    return *text;
}

QString ToolCall::requiredName(const QString &name) const
{
    const QString text = requiredText(name);
    if (text.isEmpty())
        throw ToolError::missing(name);
    return text;
}

std::optional<QUuid> ToolCall::connectionSelection() const
{
    const auto given = arguments.find("connection_id");
    if (given == arguments.end())
        return std::nullopt;
    try {
        return Json(given->second).get<QUuid>();
    } catch (const std::exception &) {
        throw ToolError::invalidConnectionID();
    }
}

qint64 ToolCall::rowLimit() const
{
    constexpr qint64 usualLimit = 100;
    const qint64 wanted = argument<qint64>("limit").value_or(0);
    return wanted < 1 ? usualLimit : std::min<qint64>(wanted, MCPServerConfig::load().maxRowLimit);
}
