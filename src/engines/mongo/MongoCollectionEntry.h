#pragma once

#include "platform/RawValue.h"

struct MongoCollectionEntry {
    enum class Kind { collection, view, timeseries };

    QString name;
    Kind kind = Kind::collection;

    bool operator==(const MongoCollectionEntry &) const = default;
};
constexpr auto rawValues(MongoCollectionEntry::Kind) { return std::array { "collection", "view", "timeseries" }; }
