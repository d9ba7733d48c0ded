#include "app/ThemeController.h"

#include "model/UserSettings.h"
#include "ui/look/Look.h"

#include <QDBusConnection>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>

namespace {

constexpr auto portalService = "org.freedesktop.portal.Desktop";
constexpr auto portalPath = "/org/freedesktop/portal/desktop";
constexpr auto portalInterface = "org.freedesktop.portal.Settings";
constexpr auto appearanceGroup = "org.freedesktop.appearance";
constexpr auto colorSchemeKey = "color-scheme";
constexpr uint prefersDark = 1;

/// The portal wraps a value that it was asked for twice, and one that it announces once.
QVariant unwrapped(QVariant value)
{
    while (value.metaType() == QMetaType::fromType<QDBusVariant>())
        value = value.value<QDBusVariant>().variant();
    return value;
}

}

ThemeController::ThemeController()
{
    applyTheme();
    settings().observe(UserSettings::appTheme, this, [this] { applyTheme(); });
}

void ThemeController::applyTheme()
{
    const AppTheme theme = settings().value(UserSettings::appTheme);
    if (theme == AppTheme::system && !std::exchange(m_followsDesktop, true))
        followDesktop();
    const bool isDark = theme == AppTheme::system ? m_desktopIsDark : theme == AppTheme::dark;
    Look::apply(isDark ? Look::Appearance::Dark : Look::Appearance::Light);
}

void ThemeController::followDesktop()
{
    qRegisterMetaType<QDBusVariant>(); // the slot is looked up by the names of its types
    QDBusConnection bus = QDBusConnection::sessionBus();
    bus.connect({}, portalPath, portalInterface, "SettingChanged", this,
                SLOT(takeDesktopSetting(QString, QString, QDBusVariant)));

    QDBusMessage read = QDBusMessage::createMethodCall(portalService, portalPath, portalInterface, "Read");
    read << QString(appearanceGroup) << QString(colorSchemeKey);
    auto *call = new QDBusPendingCallWatcher(bus.asyncCall(read), this);
    connect(call, &QDBusPendingCallWatcher::finished, this, [this, call] {
        if (const QDBusPendingReply<QDBusVariant> reply = *call; reply.isValid())
            takeDesktopSetting(appearanceGroup, colorSchemeKey, reply.value());
        call->deleteLater();
    });
}

void ThemeController::takeDesktopSetting(const QString &group, const QString &key, const QDBusVariant &value)
{
    if (group != appearanceGroup || key != colorSchemeKey)
        return;
    const bool isDark = unwrapped(value.variant()).toUInt() == prefersDark;
    if (std::exchange(m_desktopIsDark, isDark) != isDark)
        applyTheme();
}
