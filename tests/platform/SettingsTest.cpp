#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "support/FullDisk.h"
#include "support/Testing.h"

namespace {

TEST(Settings, TellOfChangesAndComeBackAfterARestart)
{
    const QObject owner;
    QList<int> seen;
    settings().observe(UserSettings::editorFontSize, &owner,
                       [&seen] { seen << settings().value(UserSettings::editorFontSize); });
    for (const int size : { 16, 16, 0, 18 })
        settings().setValue(UserSettings::editorFontSize, size);
    settings().setValue(UserSettings::appTheme, AppTheme::system);
    settings().setValue(UserSettings::editorWordWrap, false);
    EXPECT_EQ(seen, (QList { 16, 14, 18 }));

    settings().reload();
    EXPECT_EQ(settings().value(UserSettings::editorFontSize), 18);
    EXPECT_EQ(settings().value(UserSettings::appTheme), AppTheme::system);
    EXPECT_FALSE(settings().value(UserSettings::editorWordWrap));
    settings().remove(UserSettings::editorWordWrap);
    EXPECT_TRUE(settings().value(UserSettings::editorWordWrap));
}

TEST(Settings, OfEveryKindOutlastARestartAndAFullDisk)
{
    const auto check = []<typename T>(const T &value) {
        settings().setValue(SettingKey<T> { "kept" }, value);
        {
            const FullDisk disk;
            settings().setValue(SettingKey<T> { "kept" }, {});
        }
        settings().reload();
        EXPECT_EQ(settings().storedValue(SettingKey<T> { "kept" }), value);
    };
    check(QString("@ größe=100%41\nappTheme=light "));
    check(QByteArray("\0\xFF\n", 3));
    check(QStringList { "a,b", "" });
    check(QSize(800, 600));
    check(0.1);
}

TEST(Settings, OfAnEarlierVersionAreKept)
{
    QDir().mkpath(configurationFolder());
    writeFileAtomically(configurationFolder() + "/settings.ini", R"([General]
appTheme=light
geometry=@ByteArray(\x1\xd9\0)
size=@Size(800 600)
url="http://localhost/a%20b?c=d"
)");
    settings().reload();
    settings().setValue(UserSettings::editorTabSize, 2);
    settings().reload();
    EXPECT_EQ(settings().value(UserSettings::appTheme), AppTheme::light);
    EXPECT_EQ(settings().value(SettingKey<QByteArray> { "geometry" }), QByteArray("\x01\xD9\0", 3));
    EXPECT_EQ(settings().value(SettingKey<QSize> { "size" }), QSize(800, 600));
    EXPECT_EQ(settings().value(SettingKey<QString> { "url" }), "http://localhost/a%20b?c=d");
}

TEST(Settings, FallBackToTheDefaultForWhatMakesNoSense)
{
    QDir().mkpath(configurationFolder());
    writeFileAtomically(configurationFolder() + "/settings.ini",
                        "appTheme=pink\neditorTabSize=wide\nconnectionTimeoutSeconds=-1\n"
                        "editorLineNumbers=no\neditorWordWrap=\neditorInsertSpaces=True\n"
                        "dataGridFontSize=2000000000\nqueryRowLimit=4294967297\n");
    settings().reload();
    EXPECT_FALSE(settings().value(UserSettings::editorLineNumbers));
    EXPECT_TRUE(settings().value(UserSettings::editorWordWrap));
    EXPECT_TRUE(settings().value(UserSettings::editorInsertSpaces));
    EXPECT_EQ(settings().value(UserSettings::appTheme), AppTheme::dark);
    EXPECT_EQ(settings().value(UserSettings::editorTabSize), 4);
    EXPECT_EQ(userConnectionTimeout(), std::nullopt);
    EXPECT_EQ(settings().value(UserSettings::dataGridFontSize), 12);
    EXPECT_EQ(settings().storedValue(UserSettings::queryRowLimit), std::nullopt);
}

TEST(Settings, ThatCannotBeReadAreKeptAside)
{
    const QString path = configurationFolder() + "/settings.ini";
    const auto countKept
        = [&path] { return QFileInfo(path).dir().entryList({ "settings.ini.unreadable*" }, QDir::Files).size(); };
    QDir().mkpath(configurationFolder());
    for (const QByteArray &damaged : { QByteArray("appTheme=light\neditorFo"), QByteArray("appTheme=light\n\0\0=", 18),
                                       QByteArray("[General]\nappTheme=light\neditorFo") }) {
        const qsizetype keptBefore = countKept();
        writeFileAtomically(path, damaged);
        settings().reload();
        EXPECT_TRUE(settings().isFileUnreadable());
        for (const int size : { 2, 3 })
            settings().setValue(UserSettings::editorTabSize, size);
        EXPECT_EQ(countKept(), keptBefore + 1) << damaged.toStdString();
        settings().reload();
        EXPECT_FALSE(settings().isFileUnreadable());
        EXPECT_EQ(settings().value(UserSettings::appTheme), AppTheme::light);
    }
    EXPECT_EQ(readFile(path + ".unreadable"), "appTheme=light\neditorFo");
}

TEST(Notifications, ReachTheLivingObserversOfTheirName)
{
    auto owner = std::make_unique<QObject>();
    QStringList seen;
    notifications().observe(brindleConnecting, owner.get(),
                            [&seen](const ConnectingInfo &info) { seen << info.connectionName; });
    notifications().observe(brindleDisconnected, owner.get(), [&seen] { seen << "gone"; });
    notifications().post(brindleConnecting, { "Shop" });
    notifications().post(brindleConnectionsChanged);
    notifications().post(brindleDisconnected);
    owner.reset();
    notifications().post(brindleDisconnected);
    EXPECT_EQ(seen, (QStringList { "Shop", "gone" }));
}

}
