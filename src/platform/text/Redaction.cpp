#include "platform/text/Redaction.h"

#include <QRegularExpression>

QString maskURLCredentials(QString text)
{
    // People leave a "/" in a password unencoded. Behind a port it begins the path, in which an "@" means nothing.
    static const QRegularExpression credentials(R"(://(?:[^\s/:@[]*:(?!\d+/)[^\s/@]*/[^\s@]*|[^\s/]+)@)");
    // Each match ends in an "@". Behind the last one of a word, every "://" would search all the rest for another.
    static const QRegularExpression word(R"(\S+)");
    QString masked;
    qsizetype end = 0;
    for (const auto &match : word.globalMatch(text)) {
        const qsizetype behindLastAt = match.capturedView().lastIndexOf('@') + 1;
        masked += QStringView(text).sliced(end, match.capturedStart() - end);
        masked += match.captured().first(behindLastAt).replace(credentials, "://***@");
        end = match.capturedStart() + behindLastAt;
    }
    masked += QStringView(text).sliced(end);
    return masked;
}

QString maskSecrets(QString text)
{
    // "Missing bearer or basic authentication" is a reason, and holds no token.
    static const QRegularExpression bearerToken(R"((?i)Bearer\s+(?!or )\S+)");
    static const QRegularExpression secretKey("sk-[A-Za-z0-9_-]{8,}");
    static const QRegularExpression keyAssignment(R"((?i)(api[_-]?key\s*[:=]\s*)\S+)");
    return maskURLCredentials(std::move(text))
        .replace(bearerToken, "Bearer [REDACTED]")
        .replace(secretKey, "[REDACTED]")
        .replace(keyAssignment, "\\1[REDACTED]");
}

QString redactSecrets(QString text)
{
    constexpr qsizetype longest = 4096;
    const QByteArray bytes = maskSecrets(std::move(text)).toUtf8();
    if (bytes.size() <= longest)
        return QString::fromUtf8(bytes);
    qsizetype end = longest;
    while ((bytes[end] & 0xC0) == 0x80)
        --end;
    return QString::fromUtf8(bytes.first(end)) + (end < longest ? "\uFFFD" : "");
}
