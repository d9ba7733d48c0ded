#pragma once

#include "platform/Settings.h"

/// The fingerprints of the Prisma programs that the user lets us run.
namespace PrismaDriftConsent {

/// Oldest first.
inline const SettingKey<QStringList> fingerprints { "prismaDriftConsentFingerprints.v1" };

inline bool isGranted(const QString &fingerprint) { return settings().value(fingerprints).contains(fingerprint); }

inline void record(const QString &fingerprint)
{
    constexpr qsizetype most = 64;
    QStringList granted = settings().value(fingerprints);
    granted.removeAll(fingerprint);
    granted << fingerprint;
    settings().setValue(fingerprints, granted.last(std::min(most, granted.size())));
}

}
