#pragma once

#include "platform/Timestamp.h"

#include <QByteArray>
#include <QString>
#include <optional>
#include <variant>

/// One cell. The default is NULL.
class DatabaseValue {
public:
    enum class Kind : char { null, text, integer, double_, decimal, boolean, date, data, json, uuid, array };

    DatabaseValue() = default;
    static DatabaseValue null() { return {}; }
    static DatabaseValue text(QString text) { return { Kind::text, std::move(text) }; }
    static DatabaseValue integer(qint64 number) { return { Kind::integer, number }; }
    static DatabaseValue double_(double number) { return { Kind::double_, number }; }
    /// A number with the digits that the server wrote: "407.60", "1e+15". They must be a number in SQL and in JSON,
    /// because they go there as they are.
    static DatabaseValue decimal(QString digits) { return { Kind::decimal, std::move(digits) }; }
    static DatabaseValue boolean(bool truth) { return { Kind::boolean, truth }; }
    static DatabaseValue date(Timestamp time) { return { Kind::date, time }; }
    static DatabaseValue data(QByteArray bytes) { return { Kind::data, std::move(bytes) }; }
    static DatabaseValue json(QString text) { return { Kind::json, std::move(text) }; }
    static DatabaseValue uuid(QString text) { return { Kind::uuid, std::move(text) }; }
    static DatabaseValue array(QString text) { return { Kind::array, std::move(text) }; }

    /// What the user typed into a cell of this type. What does not convert stays `text`, for the server to read;
    /// so do all dates and times.
    static DatabaseValue parse(const QString &typed, const QString &columnType);

    Kind kind() const { return m_kind; }
    bool isNull() const { return m_kind == Kind::null; }
    static bool isNumber(Kind kind) { return kind == Kind::integer || kind == Kind::double_ || kind == Kind::decimal; }
    bool isNumber() const { return isNumber(m_kind); }

    // The payload; the kind must be the right one. `asText` serves text, decimal, json, uuid and array.
    const QString &asText() const { return std::get<QString>(m_payload); }
    qint64 asInteger() const { return std::get<qint64>(m_payload); }
    double asDouble() const { return std::get<double>(m_payload); }
    bool asBoolean() const { return std::get<bool>(m_payload); }
    Timestamp asDate() const { return std::get<Timestamp>(m_payload); }
    const QByteArray &asData() const { return std::get<QByteArray>(m_payload); }

    /// The text form: "NULL", "3.0", "19.90", "2024-05-01T12:30:00Z", "16 bytes".
    QString description() const;
    std::optional<QString> nonNullDescription() const;

    bool operator==(const DatabaseValue &) const = default;
    friend size_t qHash(const DatabaseValue &value, size_t seed);

private:
    using Payload = std::variant<std::monostate, QString, qint64, double, bool, Timestamp, QByteArray>;
    DatabaseValue(Kind kind, Payload payload) : m_kind(kind), m_payload(std::move(payload)) { }

    Kind m_kind = Kind::null;
    Payload m_payload;
};
