#include "sidebar/ReconnectOffer.h"

#include "connections/ConnectionManager.h"
#include "model/engine/UserTransactionState.h"
#include "ui/Labels.h"

#include <QPushButton>
#include <QVBoxLayout>

using namespace DesignTokens;

ReconnectOffer::ReconnectOffer(const ConnectionManager &manager, QWidget *parent)
    : QWidget(parent),
      m_manager(manager),
      m_note(new Label({}, Font::body(), Color::secondaryLabel))
{
    m_note->setWordWrap(true);
    m_note->setAlignment(Qt::AlignHCenter);
    auto *button = new QPushButton("&Reconnect");
    button->setFocusPolicy(Qt::TabFocus); // a click leaves the keyboard in the editor
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(24, 24, 24, Metric::gap);
    layout->setSpacing(Metric::gap);
    layout->addWidget(m_note);
    layout->addWidget(button, 0, Qt::AlignHCenter);

    connect(button, &QPushButton::clicked, this, [this] { emit accepted(*offered()); });
    connect(&manager, &ConnectionManager::connectionsChanged, this, &ReconnectOffer::refresh);
    connect(&manager, &ConnectionManager::sessionReachChanged, this, &ReconnectOffer::refresh);
    connect(&manager, &ConnectionManager::activeSessionChanged, this, [this] { offer({}); });
    hide();
}

void ReconnectOffer::offer(const QUuid &connectionId)
{
    m_connectionId = connectionId;
    refresh();
}

std::optional<Connection> ReconnectOffer::offered() const
{
    if (!m_manager.isSessionOutOfReach() && !m_manager.isSessionOutdated())
        return m_manager.connection(m_connectionId);
    const Connection &active = *m_manager.activeConnection();
    Connection connection = m_manager.connection(active.id).value_or(active);
    // The lost session may have been asked to be stricter than what is saved.
    if (!m_manager.isSessionOutdated())
        connection.sslMode = std::max(connection.sslMode, active.sslMode);
    return connection;
}

void ReconnectOffer::refresh()
{
    const std::optional<Connection> connection = offered();
    const QString note = m_manager.isSessionLost() ? "The connection to “%1” is lost."
        : m_manager.isSessionOutOfReach()          ? "“%1” does not answer."
        : m_manager.isSessionOutdated()            ? "“%1” was changed. It is still open as it was before."
                                                   : "The open tabs belong to “%1”.";
    // After a new connect MySQL answers COMMIT as if there had been something to commit.
    const auto session = m_manager.activeEngineAs<UserTransactionState>();
    const bool hasLostTransaction = m_manager.isSessionLost() && session && session->hasOpenTransaction();
    if (connection)
        m_note->setText(note.arg(connection->name) + (hasLostTransaction ? " What was not committed is lost." : ""));
    setVisible(connection.has_value());
}
