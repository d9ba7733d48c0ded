#include "inspectors/json/ShellLiterals.h"

#include "platform/Timestamp.h"
#include "platform/json/JsonSyntax.h"
#include "platform/text/NumberText.h"

#include <QRegularExpression>
#include <QUuid>

namespace {

using Kind = JsonSyntax::Kind;
using Literal = std::optional<ShellLiteral>;

/// The values of an object that has these two members and no others.
std::optional<std::pair<const JsonSyntax *, const JsonSyntax *>> memberPair(const JsonSyntax &object, QStringView first,
                                                                            QStringView second, Kind kind)
{
    const std::pair members { object.member(first, kind), object.member(second, kind) };
    return object.children.size() == 2 && members.first && members.second ? std::optional(members) : std::nullopt;
}

Literal constructed(QStringView constructor, const JsonSyntax &argument)
{
    if (argument.kind != Kind::string)
        return std::nullopt;
    return ShellLiteral { QString("%1(%2)").arg(constructor, argument.token) };
}

Literal number(const JsonSyntax &value)
{
    const QString digits = value.kind == Kind::string ? value.string() : QString();
    const auto parsed = JsonSyntax::tryParse(digits);
    if (!parsed || parsed->kind != Kind::number)
        return std::nullopt;
    return ShellLiteral { parsed->token.toString(), true };
}

Literal date(const JsonSyntax &value)
{
    if (value.kind == Kind::string)
        return constructed(u"ISODate", value);
    const JsonSyntax *digits = value.children.size() == 1 ? value.member(u"$numberLong", Kind::string) : nullptr;
    const auto milliseconds = digits ? parseInteger(digits->string().toStdString()) : std::nullopt;
    constexpr qint64 startOfYear0 = -62'167'219'200'000;
    constexpr qint64 startOfYear10000 = 253'402'300'800'000;
    if (!milliseconds || *milliseconds < startOfYear0 || *milliseconds >= startOfYear10000)
        return std::nullopt;
    const CivilTime time = toCivilTime(Timestamp(std::chrono::milliseconds(*milliseconds)));
    return ShellLiteral { QString::asprintf(R"(ISODate("%04d-%02d-%02dT%02d:%02d:%02d.%03dZ"))", time.year, time.month,
                                            time.day, time.hour, time.minute, time.second, time.microsecond / 1000) };
}

Literal regularExpression(const JsonSyntax &value)
{
    const auto members = memberPair(value, u"pattern", u"options", Kind::string);
    if (!members)
        return std::nullopt;
    const QString pattern = members->first->string();
    const QString options = members->second->string();
    static const QRegularExpression lineBreak(R"(\R)");
    if (pattern.contains(lineBreak) || !std::ranges::all_of(options, [](QChar option) { return option.isLetter(); }))
        return std::nullopt;

    QString text = "/";
    bool isEscaped = false;
    for (const QChar character : pattern) {
        if (character == '/' && !isEscaped)
            text += '\\';
        text += character;
        isEscaped = character == '\\' && !isEscaped;
    }
    return isEscaped ? Literal() : ShellLiteral { text + '/' + options };
}

Literal binary(const JsonSyntax &value)
{
    const auto members = memberPair(value, u"base64", u"subType", Kind::string);
    bool hasSubtype = false;
    const uint subtype = members ? members->second->string().toUInt(&hasSubtype, 16) : 0;
    if (!hasSubtype)
        return std::nullopt;
    constexpr uint uuidSubtype = 4;
    if (subtype == uuidSubtype) {
        const auto bytes = QByteArray::fromBase64Encoding(members->first->string().toLatin1(),
                                                          QByteArray::AbortOnBase64DecodingErrors);
        if (bytes && bytes.decoded.size() == 16)
            return ShellLiteral { "UUID(\"" + QUuid::fromRfc4122(*bytes).toString(QUuid::WithoutBraces) + "\")" };
    }
    return ShellLiteral { QString("BinData(%1, %2)").arg(QString::number(subtype), members->first->token) };
}

Literal timestamp(const JsonSyntax &value)
{
    const auto members = memberPair(value, u"t", u"i", Kind::number);
    if (!members)
        return std::nullopt;
    return ShellLiteral { QString("Timestamp(%1, %2)").arg(members->first->token, members->second->token) };
}

}

std::optional<ShellLiteral> shellLiteral(const JsonSyntax &value)
{
    if (!value.isObject() || value.children.size() != 1)
        return std::nullopt;
    const JsonSyntax &member = value.children.front();
    const QString key = member.key();
    if (key == u"$oid")
        return constructed(u"ObjectId", member);
    if (key == u"$numberLong")
        return constructed(u"NumberLong", member);
    if (key == u"$numberDecimal")
        return constructed(u"NumberDecimal", member);
    if (key == u"$numberInt" || key == u"$numberDouble")
        return number(member);
    if (key == u"$date")
        return date(member);
    if (key == u"$regularExpression")
        return regularExpression(member);
    if (key == u"$binary")
        return binary(member);
    if (key == u"$timestamp")
        return timestamp(member);
    if (key == u"$minKey" && member.token == u"1")
        return ShellLiteral { "MinKey()" };
    if (key == u"$maxKey" && member.token == u"1")
        return ShellLiteral { "MaxKey()" };
    if (key == u"$undefined" && member.token == u"true")
        return ShellLiteral { "undefined" };
    return std::nullopt;
}
