#pragma once

#include "settings/integrations/KnownHostEntry.h"

#include <QListWidget>

/// Hosts with their keys, a few at a time. A click or the space bar marks one, unless they are the system's.
class KnownHostList final : public QListWidget {
public:
    enum class Source { app, system };

    KnownHostList(QList<KnownHostEntry> entries, Source source);

    QByteArrayList selectedLines() const;

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    QList<KnownHostEntry> m_entries;
};
