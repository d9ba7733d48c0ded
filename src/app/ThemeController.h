#pragma once

#include <QObject>

class QDBusVariant;

/// Keeps the appearance in step with the user's setting and, where that says so, with the desktop.
class ThemeController final : public QObject {
    Q_OBJECT
public:
    ThemeController();

private slots:
    void takeDesktopSetting(const QString &group, const QString &key, const QDBusVariant &value);

private:
    void applyTheme();
    void followDesktop();

    bool m_followsDesktop = false;
    bool m_desktopIsDark = false;
};
