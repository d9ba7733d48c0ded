#include "SettingsTest.h"

#include "model/UserSettings.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "settings/EditorSettingsView.h"
#include "settings/GeneralSettingsView.h"
#include "settings/integrations/MCPSettingsView.h"
#include "ui/controls/SegmentedPicker.h"
#include "wire/MCPInstaller.h"
#include "wire/MCPServerConfig.h"

#include <QSpinBox>

namespace {

using namespace UserSettings;

class PlainSettings : public SettingsTest {
protected:
    void openAll()
    {
        open([] {
            return makeColumn({ new GeneralSettingsView, new EditorSettingsView,
                                new MCPSettingsView({ TestRun::makeFolder(), TestRun::makeFolder() }) });
        });
    }

    /// `key` is what the readers ask for.
    template <typename T>
    void checkChoice(const QString &name, const QString &untouched, const QString &chosen, SettingKey<T> key, T value)
    {
        EXPECT_EQ(control<QComboBox>(name)->currentText(), untouched) << name;
        choose(name, chosen);
        EXPECT_EQ(settings().value(key), value) << name;
        settings().remove(key);
        EXPECT_EQ(control<QComboBox>(name)->currentText(), untouched) << name;
    }

    static QString file() { return configurationFolder() + "/settings.ini"; }
};

TEST_F(PlainSettings, EveryControlShowsWhatIsInForceAndChangesItAtOnce)
{
    openAll();
    EXPECT_EQ(readFile(file()), std::nullopt) << "no default is written";

    const std::tuple<QString, SettingKey<bool>, bool> boxes[] {
        { "Show connection color indicator", showConnectionColorDot, true },
        { "Auto-refresh Data tab on table switch", autoRefreshDataTab, false },
        { "Confirm before running destructive queries (DROP, DELETE, TRUNCATE)", confirmDestructiveQueries, true },
        { "Alternating row colors", dataGridAlternatingRows, true },
        { "Show inline JSON preview (first 200 chars)", jsonInlinePreview, true },
        { "Insert spaces instead of tabs", editorInsertSpaces, false },
        { "Show line numbers", editorLineNumbers, false },
        { "Word wrap", editorWordWrap, true },
        { "Syntax highlighting", editorSyntaxHighlight, true },
        { "Auto-uppercase SQL keywords (SELECT, FROM, WHERE...)", editorAutoUppercase, false },
        { "Allow write operations", mcpAllowWrites, false },
        { "Enable MCP Server", mcpEnabled, true },
    };
    for (const auto &[title, key, untouched] : boxes) {
        EXPECT_EQ(findButton(window.get(), title)->isChecked(), untouched) << title;
        click(title);
        EXPECT_EQ(settings().value(key), !untouched) << title;
        settings().setValue(key, untouched);
        EXPECT_EQ(findButton(window.get(), title)->isChecked(), untouched) << title;
    }

    checkChoice("Font size:", "12 pt", "18 pt", dataGridFontSize, 18);
    checkChoice("NULL values:", "NULL (italic)", "[NULL]", nullDisplayStyle, NullDisplayStyle::bracketed);
    checkChoice("Booleans:", "true / false", "Yes / No", booleanDisplayStyle, BooleanDisplayStyle::yesNo);
    checkChoice("Editor font size:", "14 pt", "24 pt", editorFontSize, 24);
    checkChoice("Tab size:", "4 spaces", "2 spaces", editorTabSize, 2);

    EXPECT_TRUE(findButton(window.get(), "Restore last session")->isChecked());
    QTest::keyClick(findButton(window.get(), "Show connection picker"), Qt::Key_Space);
    EXPECT_EQ(settings().value(startupBehavior), StartupBehavior::picker);

    QTest::keyClick(control<SegmentedPicker>("Appearance:"), Qt::Key_Right);
    EXPECT_EQ(settings().value(appTheme), AppTheme::light);

    enter("Connection timeout:", "7");
    EXPECT_EQ(userConnectionTimeout(), std::chrono::seconds(7));

    QTest::keyClick(control<QSpinBox>("Max rows:"), Qt::Key_Up);
    QTest::keyClick(control<QSpinBox>("Timeout:"), Qt::Key_Down);
    EXPECT_EQ(MCPServerConfig::load().maxRowLimit, 1100);
    EXPECT_EQ(MCPServerConfig::load().queryTimeoutSeconds, 25);
}

TEST_F(PlainSettings, ANumberFieldShowsWhatItMadeOfTheText)
{
    openAll();
    const std::pair<QString, std::optional<int>> cases[] {
        { " 250 ", 250 },       { "", {} }, { "0", {} }, { "-3", {} }, { "many", 500 }, { "1.5", 500 },
        { "99999999999", 500 },
    };
    for (const auto &[typed, limit] : cases) {
        settings().setValue(queryRowLimit, 500);
        enter("Default row limit:", typed);
        EXPECT_EQ(settings().storedValue(queryRowLimit), limit) << typed;
        EXPECT_EQ(control<QLineEdit>("Default row limit:")->text(), limit ? QString::number(*limit) : "") << typed;
    }

    typeOver("Default row limit:", "42");
    EXPECT_EQ(settings().value(queryRowLimit), 500);
    window.release()->close();
    EXPECT_EQ(settings().value(queryRowLimit), 42);
}

TEST_F(PlainSettings, OddValuesOfTheFileShowAsTheyCountAndStayUntilTheyAreChanged)
{
    const QByteArray odd = "appTheme=Pink\neditorTabSize=3\nmcp.allowWrites=no\nmcp.maxRowLimit=20000\n"
                           "mcp.queryTimeoutSeconds=900\nqueryRowLimit=all\nstartupBehavior=7\n";
    QDir().mkpath(configurationFolder());
    writeFileAtomically(file(), odd);
    settings().reload();
    openAll();
    EXPECT_EQ(control<SegmentedPicker>("Appearance:")->currentIndex(), 0);
    EXPECT_TRUE(findButton(window.get(), "Restore last session")->isChecked());
    EXPECT_FALSE(findButton(window.get(), "Allow write operations")->isChecked());
    EXPECT_EQ(control<QComboBox>("Tab size:")->currentIndex(), -1);
    EXPECT_EQ(control<QLineEdit>("Default row limit:")->text(), "");
    EXPECT_EQ(control<QSpinBox>("Timeout:")->text(), "120s");
    EXPECT_EQ(control<QSpinBox>("Max rows:")->text(), "20000");

    turnWheel(control<QSpinBox>("Max rows:"), { 5, 5 }, -1);
    turnWheel(control<QComboBox>("Font size:"), { 5, 5 }, -1);
    EXPECT_EQ(readFile(file()), odd);

    QTest::keyClick(control<QSpinBox>("Max rows:"), Qt::Key_Down);
    EXPECT_EQ(MCPServerConfig::load().maxRowLimit, 10'000);
}

}
