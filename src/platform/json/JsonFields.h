#pragma once

#include "platform/json/Json.h"

// A record lists its fields once, in the order in which they are written, for reading and writing alike:
//
//     void accountFields(auto &account, const auto &field) { field("id", account.id); }
//     void to_json(Json &json, const Account &account) { accountFields(account, FieldWriter { json }); }
//     void from_json(const Json &json, Account &account) { accountFields(account, FieldReader { json }); }

struct FieldWriter {
    template <typename T> void operator()(const char *key, const T &value) const { json[key] = value; }
    template <typename T> void operator()(const char *key, const std::optional<T> &value) const
    {
        setOptionalField(json, key, value);
    }
    template <typename T> void orDefault(const char *key, const T &value) const { json[key] = value; }

    Json &json;
};

struct FieldReader {
    template <typename T> void operator()(const char *key, T &value) const { value = json.at(key).get<T>(); }
    template <typename T> void operator()(const char *key, std::optional<T> &value) const
    {
        value = optionalField<T>(json, key);
    }
    /// For a key that may be missing: the field then keeps the value that it has.
    template <typename T> void orDefault(const char *key, T &value) const
    {
        value = optionalField<T>(json, key).value_or(value);
    }

    const Json &json;
};
