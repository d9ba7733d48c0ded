#include "tabs/TabModel.h"

void to_json(Json &json, const TabModel &tab)
{
    json = { { "id", tab.id },
             { "connectionId", tab.connectionId },
             { "kind", tab.kind },
             { "title", tab.title },
             { "isPinned", tab.isPinned },
             { "isPreview", tab.isPreview },
             { "hasUnsavedChanges", tab.hasUnsavedChanges },
             { "createdAt", tab.createdAt },
             { "payload", tab.payload } };
}

void from_json(const Json &json, TabModel &tab)
{
    json.at("id").get_to(tab.id);
    json.at("connectionId").get_to(tab.connectionId);
    json.at("kind").get_to(tab.kind);
    json.at("title").get_to(tab.title);
    json.at("isPinned").get_to(tab.isPinned);
    json.at("isPreview").get_to(tab.isPreview);
    json.at("hasUnsavedChanges").get_to(tab.hasUnsavedChanges);
    json.at("createdAt").get_to(tab.createdAt);
    json.at("payload").get_to(tab.payload);
}
