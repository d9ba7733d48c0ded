#pragma once

#include "model/SchemaInfo.h"
#include "model/store/SnippetStore.h"
#include "support/Testing.h"

#include <QAbstractItemView>

inline TableInfo tableWith(const QString &name, const QStringList &columns)
{
    TableInfo table { name };
    for (const QString &column : columns)
        table.columns.append({ column });
    return table;
}

/// The schema "ordering" is not on the search path.
inline SchemaInfo shopSchema()
{
    TableInfo customers = tableWith("customers", { "id", "nation" });
    customers.needsSchema = true;
    return { {
        { "public", { tableWith("users", { "id", "name", "updated_at" }), tableWith("orders", { "id", "user_id" }) } },
        { "ordering", { customers } },
    } };
}

inline void storeOnly(const QList<Snippet> &snippets)
{
    const SnippetStore store = SnippetStore::shared();
    for (const Snippet &old : wait(store.fetchAll()))
        wait(store.remove(old));
    for (const Snippet &snippet : snippets)
        wait(store.save(snippet));
}

inline QStringList textsIn(const QAbstractItemView *view, int column = 0)
{
    QStringList texts;
    for (int row = 0; row < view->model()->rowCount(); ++row)
        texts << view->model()->index(row, column).data().toString();
    return texts;
}
