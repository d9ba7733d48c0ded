#pragma once

#include "model/store/Snippet.h"
#include "platform/Error.h"

#include <QFuture>

class AppDatabase;

class SnippetKeywordTaken final : public Error {
public:
    explicit SnippetKeywordTaken(const QString &keyword)
        : Error(keyword.isEmpty() ? "Only one snippet can be without a keyword."
                                  : "Another snippet already uses this keyword.")
    {
    }
};

/// The user's snippets. A store is a handle to its database: cheap to copy, and free to go while its work runs.
class SnippetStore {
public:
    explicit SnippetStore(AppDatabase &database) : m_database(&database) { }
    static SnippetStore shared();

    /// By folder, then name.
    QFuture<QList<Snippet>> fetchAll() const;
    /// Those whose name, keyword, body or description holds the text, by name; "%" and "_" are wildcards. An empty
    /// text gives what `fetchAll` gives.
    QFuture<QList<Snippet>> search(const QString &query) const;

    /// Updates the snippet of this `id`, or adds it. Gives it back with its `id` and the new `updatedAt`.
    /// Fails with SnippetKeywordTaken.
    QFuture<Snippet> save(Snippet snippet) const;
    /// Whether it was there.
    QFuture<bool> remove(const Snippet &snippet) const;

private:
    AppDatabase *m_database;
};
