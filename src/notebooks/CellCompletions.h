#pragma once

#include "editor/completion/CompletionNames.h"
#include "notebooks/NotebookSession.h"

class NotebookQueryCellView;

/// The names that a notebook's cells complete, gathered once for all of them.
class CellCompletions final : public QObject {
    Q_OBJECT
public:
    CellCompletions(NotebookSession session, QObject *parent);

    /// Whose collections are offered; while it is empty, those of the connection's own database.
    void setMongoDatabase(const QString &database);
    void supply(NotebookQueryCellView &cell) const;

signals:
    /// The cells are to be supplied again.
    void changed();

private:
    void takeSchema();
    QCoro::Task<> loadCollections();

    NotebookSession m_session;
    CompletionNames m_names;
    QString m_mongoDatabase;
    QStringList m_collections;
    LatestRequest m_collectionsRequest;
};
