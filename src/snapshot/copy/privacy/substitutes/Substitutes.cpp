#include "snapshot/copy/privacy/substitutes/Substitutes.h"

#include "snapshot/copy/privacy/substitutes/KeyedDigest.h"

namespace {

/// Starts over where the digest runs out.
QString decimalDigits(const QString &digest, qsizetype count)
{
    QString digits(count, Qt::Uninitialized);
    for (qsizetype place = 0; place < count; ++place) {
        const QChar digit = digest[place % digest.size()];
        digits[place] = digit >= u'a' ? QChar(digit.unicode() - u'a' + u'0') : digit;
    }
    return digits;
}

QString twoDigits(qint64 number) { return QString::number(number).rightJustified(2, '0'); }

}

namespace Substitutes {

QString fakeEmail(const QString &digest, qint64 limit)
{
    if (limit >= 30)
        return "user_" + digest.first(12) + "@example.test";
    const QString domain = QStringLiteral("@e.test").first(limit >= 8 ? 7 : limit >= 5 ? 4 : limit >= 3 ? 2 : 0);
    return digest.first(limit - domain.size()) + domain;
}

QString fakeName(const QString &digest, qint64 limit)
{
    if (limit >= 17)
        return "Person_" + digest.first(10);
    return limit >= 4 ? "P_" + digest.first(limit - 2) : digest.first(limit);
}

QString fakePhone(const QString &digest, const QString &original, qint64 limit)
{
    const qint64 digitCount = std::ranges::count_if(original.toUcs4(), [](uint each) { return QChar::isNumber(each); });
    const qint64 length = std::min(std::max<qint64>(digitCount, 7), limit);
    const qint64 zeros = length >= 7 ? 3 : length >= 2 ? 1 : 0;
    return QString(zeros, '0') + decimalDigits(digest, std::min(length - zeros, digest.size()));
}

QString fakeIPAddress(const QString &digest, const QString &original, qint64 limit)
{
    const qint64 host = digestNumber(digest, 0, 8);
    if (original.contains(':')) {
        const QString full = "2001:db8::" + QString::number(host >> 16, 16) + ':' + QString::number(host & 0xffff, 16);
        return limit >= full.size() ? full : QString("::" + QString::number(host % 15 + 1, 16)).left(limit);
    }
    const QString full = QString("198.%1.%2.%3").arg(18 + (host >> 16 & 1)).arg(host >> 8 & 0xff).arg(host & 0xff);
    if (limit >= full.size())
        return full;
    return limit >= 7 ? "0.0.0." + QString::number(host % 9 + 1) : full.first(limit);
}

QString redactedText(const QString &digest, qint64 limit)
{
    const QString token = digest.first(16);
    if (limit >= 25)
        return "redacted_" + token;
    if (limit >= 9)
        return "r_" + token.left(limit - 2);
    // So few characters collide less often in Base64.
    return QString::fromLatin1(
        QByteArray::fromHex(token.toLatin1()).toBase64(QByteArray::Base64UrlEncoding).first(limit));
}

QString redactedNumeric(const QString &digest, std::optional<SnapshotColumnType::Digits> digits)
{
    if (!digits)
        return QString::number(digestNumber(digest, 0, 15));
    const int count = std::max(digits->precision, 1);
    const int scale = digits->scale;
    QString number = decimalDigits(digest, count);
    if (number.front() == u'0')
        number.front() = u'1';
    if (scale <= 0)
        return number + QString(-scale, '0');
    if (scale < count)
        return number.insert(count - scale, '.');
    return "0." + QString(scale - count, '0') + number;
}

QString redactedUUID(const QString &digest)
{
    const QString digits = digest.first(16).repeated(2);
    return digits.first(8) + '-' + digits.sliced(8, 4) + "-4" + digits.sliced(13, 3) + "-a" + digits.sliced(16, 3) + '-'
        + digits.sliced(19, 12);
}

QString redactedMACAddress(const QString &digest, const QString &original)
{
    QString address = "02";
    for (qsizetype place = 0; address.size() < original.size(); place += 2)
        address += ':' + digest.sliced(place, 2);
    return address;
}

QString redactedDate(const QString &digest) { return "2000-01-" + twoDigits(digestNumber(digest, 0, 2) % 28 + 1); }

QString redactedTime(const QString &digest)
{
    return twoDigits(digestNumber(digest, 0, 2) % 24) + ':' + twoDigits(digestNumber(digest, 2, 2) % 60) + ':'
        + twoDigits(digestNumber(digest, 4, 2) % 60);
}

}
