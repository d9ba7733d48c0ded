#pragma once

#include <QString>
#include <chrono>
#include <memory>
#include <mongoc/mongoc.h>
#include <optional>

template <auto destroy> struct MongoDeleter {
    void operator()(auto *handle) const { destroy(handle); }
};
/// Owns one of the driver's objects.
template <typename T, auto destroy> using MongoHandle = std::unique_ptr<T, MongoDeleter<destroy>>;

/// All that is needed to reach a server.
struct MongoTarget {
    /// Holds the password: never log or show it.
    QString uri;
    /// Where an SSH tunnel to the URI's host begins on this machine.
    std::optional<int> tunnelPort;
    /// Holds unless the URI names limits of its own.
    std::optional<std::chrono::seconds> connectTimeout;
};

/// The host and port to which an SSH tunnel for this URI must lead. Throws DatabaseError unless it names just one.
std::pair<QString, int> tunnelDestination(const QString &uri);

/// How long the driver tries to reach a server. Throws DatabaseError.
std::chrono::milliseconds connectLimit(const MongoTarget &target);

/// The driver's client, which opens its connections when it needs them. For one thread at a time; every call may
/// block, the destructor included.
class MongoClient {
public:
    explicit MongoClient(MongoTarget target) : m_target(std::move(target)) { }
    ~MongoClient();

    const MongoTarget &target() const { return m_target; }
    /// Made at first use, which may ask the DNS. Throws DatabaseError.
    mongoc_client_t *raw();

    /// Throws DatabaseError.
    void ping();
    /// Ends what a session of another client is running. Throws DatabaseError.
    void killSession(const bson_t *sessionID);

private:
    MongoTarget m_target;
    MongoHandle<mongoc_client_t, mongoc_client_destroy> m_client;
};
