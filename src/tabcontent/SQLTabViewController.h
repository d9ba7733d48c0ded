#pragma once

#include "tabcontent/QueryTabViewController.h"

class TableBrowserView;
class ToastManager;

/// Runs and explains the SQL that the user writes. In place of results it can show a table to edit.
class SQLTabViewController final : public QueryTabViewController {
    Q_OBJECT
public:
    SQLTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

    void run(const QString &text) override;
    /// For a query that the user has chosen elsewhere, in place of all text.
    void showAndRun(const QString &sql);
    /// Or changed since `showAndRun`.
    bool holdsTypedText() const;
    /// Not while the tab executes: the outcome would take the table's place.
    QCoro::Task<> editTableData(TableInfo table);

    void stopExecution() override;
    bool holdsUncommittedWork() const override;
    QList<Question> lossQuestions() override;
    QList<Question> closeQuestions() const override;

private:
    void explain(bool analyze) override;
    TabPayload makePayload(const QString &text, int caret, bool hasRun) const override;

    /// Null when none is shown.
    TableBrowserView *tableBrowser() const;
    void takeSchema();
    void showNotConnected(const QString &advice = "Connect to a database first using the sidebar.");
    using Confirmation = QCoro::Task<bool> (*)(QWidget *view, QString sql, Connection connection, StillSo isStillSo);
    QCoro::Task<bool> mayRun(Confirmation ask, QString sql, StillSo isStillSo);
    bool refusesWhileCommitting();
    void closeTableBrowser();
    QCoro::Task<> runSQL(QString sql);
    QCoro::Task<> runExplain(QString sql, bool analyze);

    ToastManager *m_toasts;
    QString m_chosenText;
    LatestRequest m_browsing;
};
