#pragma once

#include <QPointer>
#include <QUuid>
#include <QWidget>

class TerminalCoordinator;

/// One session's terminal under its toolbar, or a note while there is none: the content of the drawer and of a
/// terminal tab. It neither starts nor ends a session.
class TerminalPane final : public QWidget {
    Q_OBJECT
public:
    enum class Place { tab, drawer };

    /// The coordinator outlives it.
    TerminalPane(const TerminalCoordinator &coordinator, Place place);

    std::optional<QUuid> attachedSessionID() const { return m_attachedSessionID; }
    /// Takes the terminal from wherever it is shown. False for an unknown session, and then nothing has changed.
    bool attach(const QUuid &sessionID);
    /// Gives the session that was shown, which goes on running.
    std::optional<QUuid> detachCurrent();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void clear();
    void showEmptyState();

    const TerminalCoordinator &m_coordinator;
    const Place m_place;
    std::optional<QUuid> m_attachedSessionID;
    /// The toolbar, or the note.
    QWidget *m_ownView = nullptr;
    QPointer<QWidget> m_terminal;
};
