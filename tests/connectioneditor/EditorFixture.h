#pragma once

#include "connectioneditor/ConnectionEditor.h"
#include "connections/ConnectionManager.h"
#include "support/TestDatabase.h"
#include "support/Testing.h"
#include "support/Widgets.h"

/// A window of 900 × 600 with the editor over it.
class EditorFixture : public testing::Test {
protected:
    EditorFixture();

    void openEditor(const std::optional<Connection> &existing = {});
    /// Opens it for a new connection and fills in the page "Details".
    void openFilledWith(const TestDatabase &database);
    void showDetails();

    template <typename Widget = QWidget> Widget *field(const char *name) const
    {
        return editor->findChild<Widget *>(name);
    }
    /// Replaces the text of a field that can be seen and used.
    void type(const char *name, const QString &text);
    void choose(const char *name, const QString &item);
    void click(const QString &button) { clickButton(editor, button); }

    /// Clicks the button and waits for what the editor says in the end.
    QString resultOf(const QString &button);
    void clickAndWaitUntilClosed(const QString &button);
    bool shows(const QString &text) const { return visibleTexts(editor).contains(text); }

    ConnectionManager manager;
    QWidget window;
    QPointer<ConnectionEditor> editor;
};
