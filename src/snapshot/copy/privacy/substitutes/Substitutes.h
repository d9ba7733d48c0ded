#pragma once

#include "snapshot/copy/privacy/SnapshotColumnType.h"

/// Values that belong to nobody, spelled from the 64 digits of a KeyedDigest. Domains and addresses come from the
/// ranges that are reserved for tests and documentation. No text is longer than its `limit`.
namespace Substitutes {

constexpr qint64 noLimit = INT64_MAX;

QString fakeEmail(const QString &digest, qint64 limit);
QString fakeName(const QString &digest, qint64 limit);
/// As many digits as the original has, and at least seven.
QString fakePhone(const QString &digest, const QString &original, qint64 limit);
/// Of the original's IP version.
QString fakeIPAddress(const QString &digest, const QString &original, qint64 limit);

QString redactedText(const QString &digest, qint64 limit);
/// Fills all the digits that the column declares.
QString redactedNumeric(const QString &digest, std::optional<SnapshotColumnType::Digits> digits);
QString redactedUUID(const QString &digest);
/// As long as the original, and of no manufacturer.
QString redactedMACAddress(const QString &digest, const QString &original);
/// A day of January 2000.
QString redactedDate(const QString &digest);
QString redactedTime(const QString &digest);

}
