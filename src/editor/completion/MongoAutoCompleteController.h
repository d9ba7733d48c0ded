#pragma once

#include "engines/mongo/MongoCapabilities.h"

#include <QStringList>

class CompletionList;
struct Excerpt;

/// Offers the words of the MongoDB shell and the collections, dimmed where the server is too old for them.
class MongoAutoCompleteController {
public:
    explicit MongoAutoCompleteController(CompletionList &list) : m_list(list) { }

    void textDidChange(const Excerpt &excerpt);

    QStringList availableCollections;
    std::optional<MongoCapabilities> capabilities;

private:
    CompletionList &m_list;
};
