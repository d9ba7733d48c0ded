#include "platform/json/Json.h"

#include "platform/UUID.h"

#include <cmath>

using namespace std::chrono;

static constexpr Timestamp referenceDate = sys_days(2001y / January / 1);

QByteArray jsonBytes(const Json &json, int indent)
{
    return QByteArray::fromStdString(json.dump(indent, ' ', false, Json::error_handler_t::replace));
}

namespace nlohmann {

void adl_serializer<QString>::to_json(Json &json, const QString &text) { json = text.toStdString(); }

void adl_serializer<QString>::from_json(const Json &json, QString &text)
{
    text = QString::fromStdString(json.get_ref<const std::string &>());
}

void adl_serializer<QByteArray>::to_json(Json &json, const QByteArray &bytes) { json = bytes.toBase64().toStdString(); }

void adl_serializer<QByteArray>::from_json(const Json &json, QByteArray &bytes)
{
    const auto decoded = QByteArray::fromBase64Encoding(QByteArray::fromStdString(json.get<std::string>()),
                                                        QByteArray::AbortOnBase64DecodingErrors);
    if (!decoded)
        throw JsonError("Invalid Base64 text");
    bytes = *decoded;
}

void adl_serializer<QUuid>::to_json(Json &json, const QUuid &id) { json = uuidText(id); }

void adl_serializer<QUuid>::from_json(const Json &json, QUuid &id)
{
    const QString text = json.get<QString>();
    id = QUuid::fromString(text);
    if (uuidText(id) != text.toUpper())
        throw JsonError("Invalid identifier");
}

void adl_serializer<Timestamp>::to_json(Json &json, Timestamp time)
{
    const microseconds since = time - referenceDate;
    if (since % 1s == 0us)
        json = since / 1s;
    else
        json = duration<double>(since).count();
}

void adl_serializer<Timestamp>::from_json(const Json &json, Timestamp &time)
{
    constexpr double furthestSeconds = 9e12; // that 64 bits of microseconds reach
    if (!json.is_number() || std::abs(json.get<double>()) > furthestSeconds)
        throw JsonError("Invalid date");
    time = referenceDate + round<microseconds>(duration<double>(json.get<double>()));
}

}
