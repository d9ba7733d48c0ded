#pragma once

#include "model/engine/DatabaseEngine.h"
#include "platform/waiting/LatestRequest.h"
#include "ui/look/BNThemedView.h"

#include <QCoroTask>

class QPlainTextEdit;

/// What makes a table or view anew, to read, select and copy: in its server's own words, or, where those are not to be
/// had, its `ddlText` and the reason.
class TableDDLView final : public BNThemedView {
    Q_OBJECT
public:
    /// `engine` may be null.
    TableDDLView(const TableInfo &table, DatabaseType type, std::shared_ptr<SQLDatabaseEngine> engine,
                 QWidget *parent = nullptr);

private:
    QWidget *makeHeader();
    QCoro::Task<> load(TableInfo table, DatabaseType type, std::shared_ptr<SQLDatabaseEngine> engine);

    QPlainTextEdit *m_text;
    LatestRequest m_request;
};
