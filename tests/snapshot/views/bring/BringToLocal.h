#pragma once

#include "connections/ConnectionManager.h"
#include "snapshot/views/bring/LocalSnapshotView.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"
#include "support/Widgets.h"

class QComboBox;

/// The sheet over a bare window, for customer 1 of the production database "Shop". The saved connection "Workbench"
/// leads to the same tables, empty, on a second server.
class BringToLocal : public testing::Test {
protected:
    using Stage = LocalSnapshotViewModel::Stage;
    static constexpr auto docker = "Automatic — Docker";
    static constexpr auto localServer = "Local PostgreSQL server";
    static constexpr auto existing = "Existing database";

    void SetUp() override;
    void TearDown() override;

    void save(const TestDatabase &database, const QString &sshPassword = {});
    /// Also forgets the last approval of the whole program.
    void letOwnerAnswer(bool approves);

    void openSheet();
    /// Opens the sheet, chooses the destination, and has the one free text redacted.
    void review(const QString &destination);
    void choose(const QString &destination);
    QComboBox *rulePicker(const QString &column) const;
    /// Returns when the run has ended, well or not.
    void create();
    void waitUntilIdle();

    /// Does it once, when a run next reports this status.
    void atStatus(const QString &status, const std::function<void()> &action);

    LocalSnapshotViewModel &model() const { return sheet->model(); }
    QString shownText() const { return visibleTexts(sheet).join('\n'); }
    QString inShop(const QString &sql) const { return PostgreSQLServer::query(shop, sql); }
    QString inWorkbench(const QString &sql) const { return PostgreSQLServer::query(workbench, sql); }
    /// Those on the second server that this test has made.
    QStringList snapshotDatabases() const;

    TestDatabase shop;
    TestDatabase workbench;
    ConnectionManager connections;
    QWidget window;
    QPointer<LocalSnapshotView> sheet;
    QStringList approvalRequests;
    QStringList statuses;
};
