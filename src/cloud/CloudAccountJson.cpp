#include "cloud/CloudAccountJson.h"

namespace {

QString dateText(Timestamp time) { return iso8601Text(std::chrono::floor<std::chrono::seconds>(time)); }

Timestamp dateOf(const QString &text)
{
    if (const auto time = parseISO8601(text))
        return *time;
    throw JsonError("Not a date: \"" + text + '"');
}

}

void to_json(Json &json, const CloudAccount &account)
{
    json["createdAt"] = dateText(account.createdAt);
    json["id"] = account.id;
    if (account.lastRefreshedAt)
        json["lastRefreshedAt"] = dateText(*account.lastRefreshedAt);
    json["provider"] = account.provider;
    json["status"] = account.status;
    setOptionalField(json, "userDisplayName", account.userDisplayName);
    json["userEmail"] = account.userEmail;
}

void from_json(const Json &json, CloudAccount &account)
{
    account.createdAt = dateOf(json.at("createdAt").get<QString>());
    json.at("id").get_to(account.id);
    if (const auto text = optionalField<QString>(json, "lastRefreshedAt"))
        account.lastRefreshedAt = dateOf(*text);
    json.at("provider").get_to(account.provider);
    json.at("status").get_to(account.status);
    account.userDisplayName = optionalField<QString>(json, "userDisplayName");
    json.at("userEmail").get_to(account.userEmail);
}
