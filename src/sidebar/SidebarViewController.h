#pragma once

#include "model/NotificationNames.h"
#include "platform/waiting/LatestRequest.h"

#include <QCoroTask>
#include <QWidget>

class ConnectionManager;
class QLabel;
class QLineEdit;
class SidebarOutline;
struct SidebarSection;

/// The lower pane of the sidebar: the schema of the active connection under its filter, the saved queries, and the
/// sections of features. It follows every connect and disconnect, whoever made it.
class SidebarViewController final : public QWidget {
    Q_OBJECT
public:
    explicit SidebarViewController(ConnectionManager &manager, QWidget *parent = nullptr);

    void setSection(const SidebarSection &section);
    void focusSchemaTree();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void connectItemActions();
    void handleConnected(const ConnectedInfo &info);
    /// Empties the pane for this connection, or for none.
    void reset(std::optional<Connection> connection);
    QCoro::Task<> loadRoutines(SchemaInfo schema);
    QCoro::Task<> loadSavedQueries();

    ConnectionManager &m_manager;
    QLineEdit *m_filterField;
    SidebarOutline *m_outline;
    /// Why there are no tables.
    QLabel *m_note;
    std::optional<Connection> m_activeConnection;
    LatestRequest m_routinesRequest;
    LatestRequest m_savedQueriesRequest;
};
