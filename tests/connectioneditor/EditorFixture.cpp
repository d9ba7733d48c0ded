#include "EditorFixture.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>

EditorFixture::EditorFixture() { showAndActivate(&window); }

void EditorFixture::openEditor(const std::optional<Connection> &existing)
{
    editor = new ConnectionEditor(&manager, existing, &window);
    editor->open();
    editor->activateWindow();
    ASSERT_TRUE(eventually([this] { return editor->isActiveWindow(); }));
}

void EditorFixture::openFilledWith(const TestDatabase &database)
{
    openEditor();
    showDetails();
    choose("engine", displayName(database.connection.type));
    type("host", database.connection.host);
    type("port", QString::number(database.connection.port));
    type("user", database.connection.user);
    type("password", database.password);
    type("database", database.connection.database);
}

void EditorFixture::showDetails() { QTest::keyClick(field("page"), Qt::Key_Left); }

void EditorFixture::type(const char *name, const QString &text)
{
    auto *edit = field<QLineEdit>(name);
    ASSERT_TRUE(edit && edit->isVisible() && edit->isEnabled()) << name;
    edit->setFocus();
    edit->selectAll();
    edit->insert(text);
}

void EditorFixture::choose(const char *name, const QString &item)
{
    auto *box = field<QComboBox>(name);
    ASSERT_TRUE(box && box->isVisible() && box->findText(item) >= 0) << name;
    box->setCurrentText(item);
}

QString EditorFixture::resultOf(const QString &button)
{
    click(button);
    EXPECT_TRUE(eventually([this] { return !editor || !field<QLabel>("status")->text().endsWith("…"); }));
    return editor ? field<QLabel>("status")->text() + field<QLabel>("failure")->text() : QString();
}

void EditorFixture::clickAndWaitUntilClosed(const QString &button)
{
    click(button);
    ASSERT_TRUE(eventually([this] { return !editor; })) << visibleTexts(editor).join(" | ");
}
