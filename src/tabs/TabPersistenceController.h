#pragma once

#include "platform/waiting/SerialQueue.h"
#include "tabs/TabPersistence.h"

#include <QCoroTask>
#include <QTimer>
#include <atomic>

class TabsCoordinator;

/// Keeps tabs.json in step with the tabs for as long as it lives: it saves half a second after the last change, and
/// within a second of any change however steadily the user types.
class TabPersistenceController final : public QObject {
    Q_OBJECT
public:
    explicit TabPersistenceController(TabsCoordinator &tabs, QString filePath = TabPersistence::defaultFilePath());

    /// Hands the saved tabs to the coordinator; false when there are some that cannot be read. Without this, the first
    /// change overwrites them.
    bool restore();
    /// Returns when the file is written, or with the reason why it is not.
    std::optional<QString> saveNow();

signals:
    /// For the first save that fails in the background; later ones are only logged.
    void saveFailed(const QString &reason);

private:
    void scheduleSave();
    void cancelScheduledSave();
    QCoro::Task<> saveInBackground();
    /// Gives the reason of a failure.
    QFuture<std::optional<QString>> save(const char *occasion);

    TabsCoordinator &m_tabs;
    bool m_hasReportedFailure = false;
    QTimer m_quietTimer;
    QTimer m_deadlineTimer;
    /// Used on the queue only, where waiting for the disk does not hold up typing.
    TabPersistence m_persistence;
    std::atomic<int> m_waitingSaves = 0;
    SerialQueue m_queue { "tabs.json" };
};
