#pragma once

#include "notebooks/NotebookSession.h"
#include "ui/look/BNThemedView.h"

class Label;
class QComboBox;

/// Above the cells, while the connection is one to MongoDB: the database in which they run.
class DatabaseBar final : public BNThemedView {
    Q_OBJECT
public:
    DatabaseBar(NotebookSession session, QWidget *parent);

    /// Empty for none.
    void setDatabase(const QString &database);

signals:
    void databasePicked(const QString &database);

private:
    QCoro::Task<> followSession();
    void fillMenu();

    NotebookSession m_session;
    QComboBox *m_menu;
    Label *m_problem;
    QStringList m_databases;
    QString m_chosen;
    LatestRequest m_request;
};
