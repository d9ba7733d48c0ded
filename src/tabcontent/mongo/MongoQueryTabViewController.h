#pragma once

#include "engines/mongo/MongoCapabilities.h"
#include "engines/mongo/shell/MongoRequest.h"
#include "platform/waiting/LatestRequest.h"
#include "tabcontent/QueryTabViewController.h"
#include "tabcontent/mongo/MongoQueryFooterView.h"

class QMenu;

/// Runs and explains one shell statement at a time, in the database that its footer names.
class MongoQueryTabViewController final : public QueryTabViewController {
    Q_OBJECT
public:
    MongoQueryTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

    /// Nothing runs.
    void loadQuery(const QString &text, const QString &database);

    void didAppear() override;

private:
    using StatusKind = MongoQueryFooterView::StatusKind;

    void run(const QString &text) override;
    void explain(bool analyze) override;
    void formatQuery() override;
    bool accepts(Command command) const override;
    void showProgress() override;
    TabPayload makePayload(const QString &text, int caret, bool hasRun) const override;

    MongoCapabilities capabilities() const;
    bool canExplain(ExplainVerbosity verbosity) const;
    void explainActiveText(ExplainVerbosity verbosity);
    void addExplainItems(QMenu &menu);

    /// Nothing when the text cannot be sent; the footer then says why.
    std::optional<MongoRequest> sendableRequest(const QString &text);
    void warnOfMissingStages(const MongoRequest &request);
    QCoro::Task<> runRequest(MongoRequest request, QString text);
    QCoro::Task<> explainRequest(MongoRequest request, ExplainVerbosity verbosity);
    bool showUnfinished(const RunReport<> &report);

    void selectDatabase(const QString &name);
    /// Says so when the result is not from the database that is chosen now.
    void showOrigin();
    QCoro::Task<> refreshDatabases();
    QString firstDatabase() const;
    QCoro::Task<> refreshCollections();

    void setStatus(const QString &text, StatusKind kind = StatusKind::neutral);
    /// A status that holds only until the server has listed its databases.
    void showConnectionProblem(const QString &text, StatusKind kind = StatusKind::error);

    MongoQueryFooterView *m_footer;
    MongoQueryFooterView::State m_state;
    QString m_shownDatabase;
    bool m_showsConnectionProblem = false;
    LatestRequest m_databasesRequest;
    LatestRequest m_collectionsRequest;
};
