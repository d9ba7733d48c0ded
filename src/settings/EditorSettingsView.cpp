#include "settings/EditorSettingsView.h"

#include "editor/text/QueryTextView.h"
#include "model/UserSettings.h"
#include "settings/form/SettingControls.h"

using namespace UserSettings;

/// An editor as the settings make it.
static QWidget *makePreview()
{
    auto *preview = new QueryTextView(EditorLanguage::sql);
    preview->setPlainText("SELECT u.name, u.email\n"
                          "FROM users u\n"
                          "WHERE u.active = TRUE\n"
                          "ORDER BY u.created_at DESC\n"
                          "LIMIT 100;");
    preview->setAccessibleName("Preview");
    preview->setReadOnly(true);
    preview->setFocusPolicy(Qt::NoFocus);
    preview->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    followSetting(editorFontSize, preview, [preview](int size) {
        const QFontMetrics font(DesignTokens::Font::monospaced(size));
        preview->setFixedHeight(preview->blockCount() * font.lineSpacing() + 2 * DesignTokens::Metric::gap);
    });
    return preview;
}

EditorSettingsView::EditorSettingsView()
{
    addCard("Font")->addRow("Editor font size:", { makeFontSizeBox(editorFontSize, 10, 24) });

    const SettingChoices<int> tabSizes { { "2 spaces", 2 }, { "4 spaces", 4 }, { "8 spaces", 8 } };
    SettingsCard *card = addCard("Indentation");
    card->addRow("Tab size:", { makeComboBox(editorTabSize, tabSizes) });
    card->addRow({ makeCheckBox(editorInsertSpaces, "Insert spaces instead of tabs") });

    card = addCard("Display");
    card->addRow({ makeCheckBox(editorLineNumbers, "Show line numbers") });
    card->addRow({ makeCheckBox(editorWordWrap, "Word wrap") });
    card->addRow({ makeCheckBox(editorSyntaxHighlight, "Syntax highlighting") });

    card = addCard("Behavior");
    card->addRow({ makeCheckBox(editorAutoUppercase, "Auto-uppercase SQL keywords (SELECT, FROM, WHERE...)") });

    addCard("Preview")->addRow({ makePreview() });
}
