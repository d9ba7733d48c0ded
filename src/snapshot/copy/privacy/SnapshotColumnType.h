#pragma once

#include "model/SchemaInfo.h"
#include "snapshot/copy/privacy/SanitizationRule.h"

/// What a PostgreSQL column can hold, as far as substitutes care. A domain counts as the type beneath it.
struct SnapshotColumnType {
    enum Family {
        text,
        integer,
        numeric,
        floatingPoint,
        uuid,
        boolean,
        bytea,
        json,
        xml,
        hstore,
        /// A composite type.
        record,
        network,
        macAddress,
        date,
        timestamp,
        time,
        tsvector,
        enumeration,
        other,
    };

    struct Digits {
        int precision = 0;
        int scale = 0;
    };

    explicit SnapshotColumnType(const ColumnDefinition &column);

    /// One value of this family, not an array of them.
    bool is(Family wanted) const { return !isArray && family == wanted; }
    /// Whether a value can hold several others of any kind.
    bool isNested() const;
    /// False where the rule writes a kind of value that the column cannot hold, as a name into a number.
    bool allows(SnapshotSanitizationRule::Kind rule) const;
    /// Whether "Redact" knows what to write here.
    bool canBeRedacted() const;

    bool isArray = false;
    // Of an array, these describe the elements.
    QString name;
    Family family = other;
    bool isUserDefined = false;
    bool isDomain = false;
    /// That of four bytes for an oid.
    qint64 integerMaximum = 0;
    bool hasTimeZone = false;
    bool ignoresCase = false;
    /// Of a numeric that declares them.
    std::optional<Digits> digits;
    std::optional<qint64> characterLimit;
    /// Of a type of the `other` family, the value that tells nothing, if there is one.
    QString neutralValue;
};
