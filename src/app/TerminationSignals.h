#pragma once

#include "platform/files/FileDescriptor.h"

#include <QSocketNotifier>

/// Brings SIGTERM, SIGINT and SIGHUP into the event loop, and keeps a broken socket from ending the program.
/// There is one at most.
class TerminationSignals final : public QObject {
    Q_OBJECT
public:
    TerminationSignals();
    ~TerminationSignals() override;

signals:
    void received();

private:
    FileDescriptor m_event;
    QSocketNotifier m_notifier;
};
