#pragma once

#include "notebooks/NotebookSession.h"
#include "notebooks/document/NotebookDocument.h"

/// What is known of a cell's runs since its notebook was opened.
struct CellRunState {
    /// The number of its run among all of the notebook; 0 before its first.
    int executionOrder = 0;
    bool isRunning = false;
    /// Why it did not start when it was last asked to. Shown like an error, but not kept.
    std::optional<QString> refusal;
};

/// Runs cells. A run belongs to the cell's id, whatever becomes of the cell's place or view meanwhile. A cell that runs
/// is not run again before its end.
class CellRunner final : public QObject {
    Q_OBJECT
public:
    /// Questions are asked over `view`, with which the runner goes.
    CellRunner(NotebookSession session, QWidget *view);

    /// Does nothing for prose, for a blank text and while the cell runs. `database` is for MongoDB.
    void run(const NotebookCell &cell, const QString &database);
    /// On the server. The cell keeps what it had.
    void stop(const QString &cellId);
    void stopAll();
    bool isRunning() const;
    CellRunState stateOf(const QString &cellId) const;

signals:
    /// Also with a failure. `ran` is the cell as it was at the start. `stateChanged` follows.
    void finished(const NotebookCell &ran, const CellResult &result);
    void stateChanged(const QString &cellId);
    /// At the start, and again with the error when it fails. One that is stopped has not failed.
    void queryRan(const QString &query, const std::optional<QString> &error = {});

private:
    struct Runs {
        /// The number of the one that is under way.
        std::optional<int> running;
        int lastFinished = 0;
        std::optional<QString> refusal;
        std::stop_source stop;
    };

    QCoro::Task<> runSQL(NotebookCell cell);
    QCoro::Task<> runMongoShell(NotebookCell cell, QString database);
    QCoro::Task<> follow(NotebookCell cell, QCoro::Task<QueryResult> run);
    void refuse(const QString &cellId, const QString &reason);

    NotebookSession m_session;
    QWidget *m_view;
    QHash<QString, Runs> m_runs;
    int m_executionCounter = 0;
};
