#pragma once

#include "snapshot/copy/privacy/SnapshotColumnType.h"
#include "snapshot/copy/privacy/substitutes/KeyedDigest.h"

#include <QSet>

/// Substitutes for columns whose checks or keys refuse the usual ones. Letters, digits and signs stay in their places,
/// and no two originals get the same as long as there are enough. What could reach somebody still stays in the ranges
/// that reach nobody. For one thread at a time.
class ShapedSubstitutes {
public:
    explicit ShapedSubstitutes(const QByteArray &key) : m_digest(key) { }

    /// Nothing where the usual substitute has the shape already, or there is none to keep.
    std::optional<DatabaseValue> operator()(const DatabaseValue &value, SnapshotSanitizationRule::Kind rule,
                                            const SnapshotColumnType &type, qint64 characterLimit);

private:
    KeyedDigest m_digest;
    QHash<QString, std::optional<DatabaseValue>> m_substitutes;
    /// In lower case, since a key may ignore it.
    QSet<QString> m_taken;
};
