#include "settings/GeneralSettingsView.h"

#include "model/UserSettings.h"
#include "settings/GridPreview.h"
#include "settings/form/SettingControls.h"
#include "ui/controls/SegmentedPicker.h"

using namespace DesignTokens;
using namespace UserSettings;

static QWidget *makeUnit(const QString &unit)
{
    auto *label = new Label(unit, Font::small(), Color::secondaryLabel);
    label->setFixedWidth(52); // the fields of all cards line up
    return label;
}

static QWidget *makeThemePicker()
{
    const QList themes { AppTheme::dark, AppTheme::light, AppTheme::system };
    auto *picker = new SegmentedPicker({ "Dark", "Light", "System" });
    followSetting(appTheme, picker, [=](AppTheme theme) { picker->setCurrentIndex(int(themes.indexOf(theme))); });
    QObject::connect(picker, &SegmentedPicker::picked,
                     [=](int index) { settings().setValue(appTheme, themes[index]); });
    return picker;
}

GeneralSettingsView::GeneralSettingsView()
{
    const SettingChoices<StartupBehavior> startups { { "Restore last session", StartupBehavior::restore },
                                                     { "Start fresh", StartupBehavior::fresh },
                                                     { "Show connection picker", StartupBehavior::picker } };
    addCard("Startup")->addRow("On launch:", { makeRadioButtons(startupBehavior, startups) });

    SettingsCard *card = addCard("Connections");
    card->addRow("Connection timeout:", { makeNumberField(connectionTimeoutSeconds, "auto"), makeUnit("seconds") });
    card->addRow({ makeCheckBox(showConnectionColorDot, "Show connection color indicator") });

    card = addCard("Query Execution");
    card->addRow("Default row limit:", { makeNumberField(queryRowLimit, "no limit"), makeUnit("rows") });
    card->addRow({ makeCheckBox(autoRefreshDataTab, "Auto-refresh Data tab on table switch") });
    card->addRow({ makeCheckBox(confirmDestructiveQueries,
                                "Confirm before running destructive queries (DROP, DELETE, TRUNCATE)") });

    addCard("Theme")->addRow("Appearance:", { makeThemePicker() });

    card = addCard("Data Grid");
    card->addRow("Font size:", { makeFontSizeBox(dataGridFontSize, 10, 18) });
    card->addRow({ makeCheckBox(dataGridAlternatingRows, "Alternating row colors") });

    const SettingChoices<NullDisplayStyle> nulls { { "NULL (italic)", NullDisplayStyle::italic },
                                                   { "(empty)", NullDisplayStyle::empty },
                                                   { "[NULL]", NullDisplayStyle::bracketed } };
    const SettingChoices<BooleanDisplayStyle> booleans { { "true / false", BooleanDisplayStyle::text },
                                                         { "Yes / No", BooleanDisplayStyle::yesNo },
                                                         { "1 / 0", BooleanDisplayStyle::numeric } };
    card = addCard("Value Display");
    card->addRow("NULL values:", { makeComboBox(nullDisplayStyle, nulls) });
    card->addRow("Booleans:", { makeComboBox(booleanDisplayStyle, booleans) });
    card->addRow({ makeCheckBox(jsonInlinePreview, "Show inline JSON preview (first 200 chars)") });

    addCard("Preview")->addRow({ new GridPreview });
}
