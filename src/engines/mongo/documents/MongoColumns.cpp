#include "engines/mongo/documents/MongoColumns.h"

#include "model/result/ColumnFormat.h"

MongoColumns::MongoColumns(const MongoDocuments &documents)
{
    if (std::ranges::any_of(documents, [](const auto &document) { return bson_has_field(document.raw(), "_id"); }))
        add("_id");
    for (const MongoBSONDocument &document : documents)
        document.forEachField([this](std::string_view name, const bson_iter_t &) { add(name); });
}

void MongoColumns::add(std::string_view name)
{
    if (m_positions.try_emplace(name, int(m_names.size())).second)
        m_names.append(fromUtf8(name));
}
