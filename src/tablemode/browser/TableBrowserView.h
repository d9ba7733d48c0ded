#pragma once

#include "model/connection/Connection.h"
#include "model/engine/DatabaseEngine.h"
#include "platform/waiting/LatestRequest.h"
#include "tablemode/structure/TableViewTab.h"
#include "ui/look/BNThemedView.h"
#include "ui/overlays/Questions.h"

#include <QCoroTask>

class SegmentedPicker;
class TableDataTab;

/// One table or view in five tabs: its first rows to edit, its columns, indexes and foreign keys, and its DDL.
///
/// Deleting it drops its edits and stops a running commit, so its host asks `discardQuestions` first.
class TableBrowserView final : public BNThemedView {
    Q_OBJECT
public:
    /// `engine` is that of `connection`, or null. The browser belongs to this connection for good.
    TableBrowserView(TableInfo table, Connection connection, std::shared_ptr<SQLDatabaseEngine> engine,
                     QWidget *parent = nullptr);

    /// For whenever the active session changes; the edits stay. The engine of another connection, or of this one
    /// after it was pointed at another database, counts as none: nothing is ever loaded from it or committed to it.
    void setEngine(const std::optional<Connection> &connection, std::shared_ptr<SQLDatabaseEngine> engine);

    /// Also while they are being committed.
    bool hasUncommittedChanges() const;
    /// "Discard 3 pending changes?"; none when there are none. `addition` ends the explanation.
    QList<Question> discardQuestions(const QString &addition = {}) const;

    bool isCommitting() const;
    /// Also the loading of rows. Unless it is too late, a commit is rolled back, and the edits stay.
    void stop();

signals:
    /// Not sent when the browser is deleted during a commit.
    void committingChanged(bool isCommitting);

protected:
    bool event(QEvent *event) override;

private:
    QWidget *makeHeader();
    QCoro::Task<> pickTab(TableViewTab tab);
    void showTab(TableViewTab tab);
    QWidget *makeContent(TableViewTab tab);
    /// Null while another tab is shown.
    TableDataTab *dataTab() const;

    TableInfo m_table;
    Connection m_connection;
    std::shared_ptr<SQLDatabaseEngine> m_engine;
    SegmentedPicker *m_picker;
    TableViewTab m_selectedTab = TableViewTab::data;
    QWidget *m_content = nullptr;
    LatestRequest m_picking;
};
