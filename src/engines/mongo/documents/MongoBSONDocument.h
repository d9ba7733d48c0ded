#pragma once

#include <QList>
#include <QString>
#include <bson/bson.h>
#include <memory>
#include <string_view>

/// One BSON document. It never changes, so copies share it and any thread may read it.
class MongoBSONDocument {
public:
    /// Takes over a document that nobody else owns.
    explicit MongoBSONDocument(bson_t *owned) : m_raw(owned, bson_destroy) { }

    /// From Extended JSON. Throws DatabaseError: `failurePrefix` followed by the reason.
    static MongoBSONDocument fromJSON(const QString &json, const QString &failurePrefix);

    const bson_t *raw() const { return m_raw.get(); }
    QString canonicalJSON() const;

    /// Calls `visit(name, iterator)` for the top-level fields in their stored order. The names live as long as the
    /// document.
    template <typename Visit> void forEachField(Visit visit) const
    {
        bson_iter_t field;
        for (const bool isReadable = bson_iter_init(&field, raw()); isReadable && bson_iter_next(&field);)
            visit(std::string_view(bson_iter_key(&field), bson_iter_key_len(&field)), field);
    }

private:
    std::shared_ptr<bson_t> m_raw;
};

using MongoDocuments = QList<MongoBSONDocument>;
