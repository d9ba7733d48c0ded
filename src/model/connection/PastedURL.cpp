/*
 * Reads a URL that a user pasted, keeps its password apart from the connection and says in words
 * why a URL fails. PastedURL::read sends SQLite URLs straight to Connection::fromConnectionString;
 * the others go to readServerURL, which decides at which "@" the user part ends.
 * readWithUserPartUpTo then cuts out the password, and readWithoutPassword checks the hosts and
 * ports before it has the rest parsed.
 */
#include "model/connection/PastedURL.h"

#include "model/connection/ConnectionURL.h"
#include "model/connection/SSLParameters.h"
#include "platform/text/NumberText.h"

#include <QRegularExpression>
#include <QUrl>

namespace {

constexpr auto unreadable = "This URL cannot be read. Enter the details instead.";

// The pattern also matches at the very end, so the result is never -1.
qsizetype authorityEnd(const QString &rest)
{
    static const QRegularExpression end(R"([/?#]|\z)");
    return rest.indexOf(end);
}

PastedURL readWithoutPassword(const QString &scheme, const QString &rest)
{
    const QStringList addresses = rest.left(authorityEnd(rest)).section('@', -1).split(',');
    // The host and the ports are tested first, to give a more precise message than the general one
    // at the end.
    if (ServerAddress::split(addresses.first()).host.isEmpty())
        return { .problem = "The URL names no host." };
    if (const QString problem = portProblem(addresses); !problem.isEmpty())
        return { .problem = problem };
    const bool isMongo = scheme.startsWith("mongodb", Qt::CaseInsensitive);
    // MongoDB's options stay in the connection string, so none of them is reported as unused.
    const ServerURLParameters parameters(isMongo ? "" : rest.section('#', 0, 0).section('?', 1));
    if (auto connection = Connection::fromConnectionString(scheme + rest))
        return { .connection = std::move(connection),
                 .namesSSLMode = parameters.sslMode.has_value(),
                 .unusedParameters = parameters.unused };
    // If the URL can be read once its query is gone, the SSL mode is what stood in the way.
    if (!parameters.withWrongSSLMode.isEmpty() && Connection::fromConnectionString(scheme + rest.section('?', 0, 0)))
        return { .problem
                 = parameters.withWrongSSLMode + " must be disable, prefer, require, verify-ca or verify-full." };
    return { .problem = unreadable };
}

/// `at` is the place of the "@" that is taken to end the user part, or -1.
PastedURL readWithUserPartUpTo(qsizetype at, const QString &scheme, const QString &rest)
{
    // When `at` is -1, any colon lies behind it, so the URL goes on without a password.
    const qsizetype colon = rest.indexOf(':');
    if (colon < 0 || colon > at)
        return readWithoutPassword(scheme, rest);
    // For "ann:pw@h/db", `at` is 6: "ann@h/db" is read, and "pw" becomes the password.
    PastedURL url = readWithoutPassword(scheme, rest.left(colon) + rest.mid(at));
    const QString password = percentDecodedIfValid(rest.mid(colon + 1, at - colon - 1));
    // Hosting services hand out URLs with this in the place of the password.
    if (url.connection && password != "[YOUR-PASSWORD]")
        url.password = password;
    return url;
}

/// People paste passwords unencoded, so the user part may reach past a "/", "?" or "#".
PastedURL readServerURL(const QString &scheme, const QString &rest)
{
    // Looks behind the authority for an "@" that may end a longer password: one in the path with a
    // "/" after it, one after a "?" with no "=" before it, or one after a "#". The "@" in
    // "/db?user=a@b" is none of these.
    static const QRegularExpression addressBehindAuthority(R"(\A[^?]*@[^?]*/|\A[^=]*\?[^=]*@|#.*@)");
    const qsizetype end = authorityEnd(rest);
    const qsizetype regularAt = rest.left(end).lastIndexOf('@');
    const PastedURL regular = readWithUserPartUpTo(regularAt, scheme, rest);
    const QString remainder = rest.mid(end);
    // Without a user, "12/34@host" would else be a port and a database.
    const bool hasLateUserPart = regularAt < 0 && remainder.section('?', 0, 0).contains('@');
    if (regular.connection && !hasLateUserPart && !remainder.contains(addressBehindAuthority))
        return regular;
    // In "ann:p/w@h/db" the authority ends after "ann:p", and "p" is no port. Up to the last "@",
    // the password is "p/w" and the host "h".
    const PastedURL widest = readWithUserPartUpTo(rest.lastIndexOf('@'), scheme, rest);
    // When the wider reading fails, the regular one counts, but only if the authority had an "@"
    // of its own.
    return widest.connection || regularAt < 0 ? widest : regular;
}

/// The name of an option whose value is a secret; empty without any.
QString secretOption(const QString &url)
{
    static const QRegularExpression option(R"([?&;](\w*password)=|\b(AWS_SESSION_TOKEN):)",
                                           QRegularExpression::CaseInsensitiveOption);
    // Decoded first, so that an encoded name is found as well. Only one of the two groups can
    // match, and the other adds nothing.
    const auto match = option.match(QUrl::fromPercentEncoding(url.toUtf8()));
    return match.captured(1) + match.captured(2);
}

}

PastedURL PastedURL::read(const QString &text)
{
    static const QRegularExpression knownScheme(R"(\A(?:postgres(?:ql)?|mysql|mariadb|mongodb(?:\+srv)?|(sqlite))://)",
                                                QRegularExpression::CaseInsensitiveOption);
    const QString url = text.trimmed();
    const auto scheme = knownScheme.match(url);
    if (!scheme.hasMatch())
        return { .problem = "Start with postgresql://, mysql://, sqlite:// or mongodb://." };
    // Of the other engines' URLs only the address is saved, of MongoDB's also the options as they stand.
    if (const QString option = secretOption(url); !option.isEmpty() && url.startsWith("mongodb", Qt::CaseInsensitive))
        return { .problem
                 = QString("Take %1 out of the URL: its secret would be saved in a file, in the clear.").arg(option) };
    // Group 1 takes part only for SQLite. The captured scheme includes "://", so scheme and rest
    // joined are the whole URL again.
    if (!scheme.hasCaptured(1))
        return readServerURL(scheme.captured(), url.mid(scheme.capturedEnd()));
    const auto file = Connection::fromConnectionString(url);
    return { .connection = file, .problem = file ? "" : unreadable };
}

PastedURL PastedURL::readMongoURI(const QString &text)
{
    static const QRegularExpression mongoScheme(R"(\A\s*mongodb(\+srv)?://)",
                                                QRegularExpression::CaseInsensitiveOption);
    return text.contains(mongoScheme) ? read(text)
                                      : PastedURL { .problem = "Start with mongodb:// or mongodb+srv://." };
}

ServerAddress ServerAddress::split(const QString &text)
{
    // "h:5432" and "[::1]:5432" are split, while "::1" has too many colons and stays whole. "h:"
    // has an empty port, which is not the same as none.
    static const QRegularExpression withPort(R"(\A(\[.*\]|[^:]*):([^:]*)\z)");
    const auto match = withPort.match(text);
    return match.hasMatch() ? ServerAddress { match.captured(1), match.captured(2) } : ServerAddress { text, {} };
}

QString portProblem(const QString &port)
{
    // 0 stands for text that is no number, and the range refuses it.
    const qint64 number = parseInteger(port.trimmed().toStdString()).value_or(0);
    return number >= 1 && number <= 65535 ? "" : "The port must be a number from 1 to 65535.";
}

QString portProblem(const QStringList &addresses)
{
    for (const QString &address : addresses) {
        const auto port = ServerAddress::split(address).port;
        if (const QString problem = port ? portProblem(*port) : QString(); !problem.isEmpty())
            return problem;
    }
    return {};
}
