#pragma once

#include "model/engine/UserRun.h"
#include "notebooks/CellStart.h"
#include "notebooks/NotebookSession.h"
#include "notebooks/document/NotebookDocument.h"

/// What is known of a cell's runs since its notebook was opened.
struct CellRunState {
    /// The number of its run among all of the notebook; 0 before its first.
    int executionOrder = 0;
    bool isRunning = false;
    /// Why that takes its time; mostly empty.
    QString delay {};
    /// What came of the last run where the result is of an earlier one: it did not start, or was stopped. Shown like an
    /// error, but not kept.
    std::optional<QString> refusal {};
    /// Of the outcome that was shown last.
    QString ranSource {};
};

/// Runs cells. A run belongs to the cell's id, whatever becomes of the cell's place or view meanwhile. A cell that runs
/// is not run again before its end. What is started while the user is asked about another one waits for the answer.
/// Nothing runs on after a cell that came to nothing: see `CellStart`.
class CellRunner final : public QObject {
    Q_OBJECT
public:
    /// Until it has seen a failure, a hand that runs cell after cell goes on.
    static constexpr std::chrono::milliseconds timeToNotice { 700 };

    /// Questions are asked over `view`, with which the runner goes.
    CellRunner(NotebookSession session, QWidget *view);

    /// Does nothing for prose and for a blank text. `database` is for MongoDB. See `UserRun::Question`.
    void run(const NotebookCell &cell, const QString &database, StillSo isTextSame);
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
        UserRun run;
        bool awaitsAnswer = false;
        int lastStarted = 0;
        int lastFinished = 0;
        std::optional<QString> refusal;
        QString shownSource;
    };

    using Confirmation = std::function<QCoro::Task<bool>(StillSo)>;

    Runs &runsOf(const QString &cellId);
    /// What is started from now on builds neither on this cell nor on those that were started after it.
    void forgetFrom(const QString &cellId);
    UserRun::Question questionInTurn(std::shared_ptr<CellStart> start, Confirmation confirm, StillSo isTextSame);
    QCoro::Task<bool> askInTurn(std::shared_ptr<CellStart> start, Confirmation confirm, StillSo isStillSo);
    void showWaiting(const QString &cellId, bool awaitsAnswer);
    QCoro::Task<> runSQL(NotebookCell cell, StillSo isTextSame);
    QCoro::Task<> runMongoShell(NotebookCell cell, QString database, StillSo isTextSame);
    void noteStart(const NotebookCell &cell);
    void finish(const std::shared_ptr<CellStart> &start, const NotebookCell &cell, const QString &connection,
                const RunReport<> &report, const std::optional<QueryResult> &answer);
    void refuse(const QString &cellId, const QString &reason);
    void noteFailure(const QString &cellId);

    NotebookSession m_session;
    QWidget *m_view;
    std::map<QString, Runs> m_runs;
    int m_executionCounter = 0;
    /// That have not ended, in order.
    std::vector<std::shared_ptr<CellStart>> m_starts;
    QString m_lastFailedCell;
    QElapsedTimer m_sinceFailure;
};
