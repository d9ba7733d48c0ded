#pragma once

#include "snapshot/copy/privacy/SnapshotColumnType.h"
#include "snapshot/copy/privacy/substitutes/KeyedDigest.h"

#include <QRegularExpression>
#include <QSet>

/// What the substitutes of one column have to be like.
struct SubstituteShape {
    /// `lists` has what each check compares the column with.
    SubstituteShape(SnapshotSanitizationRule::Kind rule, const SnapshotColumnType &type, qint64 characterLimit,
                    const QList<QStringList> &lists);

    struct Bounds {
        double lowest;
        double highest;
    };
    /// Of a column of numbers that is compared with two.
    static std::optional<Bounds> boundsIn(const QStringList &list, const SnapshotColumnType &type);
    /// Whether each pattern of the checks takes both or neither. Then so do the checks, however they join them.
    bool passes(const QString &substitute, const QString &original) const;

    SnapshotSanitizationRule::Kind rule;
    SnapshotColumnType type;
    qint64 characterLimit;
    /// What the checks spell out, as "DE" in '^DE[0-9]{9}$', or "A" and "B" in '^(A|B)[0-9]$'. So it may stand there.
    QList<QStringList> words;
    /// Whole, as the keys that a document must have, or the elements that an array may have.
    QSet<QString> texts;
    QList<QRegularExpression> patterns;
    std::optional<Bounds> bounds;
    /// Columns of one key share their substitutes.
    QString key;

private:
    void addPattern(const QString &text);
};

/// Substitutes for columns whose checks or keys refuse the usual ones. Letters, digits and signs stay in their places,
/// and no two originals get the same as long as there are enough. What could reach somebody still stays in the ranges
/// that reach nobody. For one thread at a time.
class ShapedSubstitutes {
public:
    explicit ShapedSubstitutes(const QByteArray &key) : m_digest(key) { }

    /// Nothing where the usual substitute has the shape already, or there is none to keep.
    std::optional<DatabaseValue> operator()(const DatabaseValue &value, const SubstituteShape &shape);

private:
    KeyedDigest m_digest;
    QHash<QString, std::optional<DatabaseValue>> m_substitutes;
    /// In lower case, since a key may ignore it.
    QSet<QString> m_taken;
    /// The keys of the shapes that no substitute can have.
    QSet<QString> m_impossible;
    /// And, with the length, those of which hardly any substitute is left.
    QSet<QString> m_scarce;
};
