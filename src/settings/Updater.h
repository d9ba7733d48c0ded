#pragma once

#include <QDesktopServices>
#include <QUrl>

/// Brindle installs nothing by itself: a check leads the user to the feed of releases, where there is one.
class Updater {
public:
    explicit Updater(QUrl feed = {}) : m_feed(std::move(feed)) { }

    bool canCheckForUpdates() const { return m_feed.isValid(); }
    void checkForUpdates() const { QDesktopServices::openUrl(m_feed); }

private:
    QUrl m_feed;
};
