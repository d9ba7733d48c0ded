#pragma once

#include "tabcontent/QueryTabViewController.h"

class ToastManager;
struct RunOutcome;

/// Runs and explains the SQL that the user writes.
class SQLTabViewController final : public QueryTabViewController {
    Q_OBJECT
public:
    SQLTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

    void run(const QString &text) override;

private:
    void explain(bool analyze) override;
    TabPayload makePayload(const QString &text, int caret) const override;

    void takeSchema();
    QCoro::Task<bool> confirmRun(QString sql);
    QCoro::Task<> runSQL(QString sql);
    QCoro::Task<> runExplain(QString sql, bool analyze);
    void showOutcome(const RunOutcome &outcome);

    ToastManager *m_toasts;
};
