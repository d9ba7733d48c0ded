#pragma once

#include "settings/SettingsWindow.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>

/// One pane in a settings window, used by what its controls say.
class SettingsTest : public testing::Test {
protected:
    void open(std::function<QWidget *()> makePane)
    {
        window = std::make_unique<SettingsWindow>(QList<SettingsPane> { { "Pane", "gearshape", std::move(makePane) } });
        window->showPane(0);
        showAndActivate(window.get(), 600, 760);
    }

    /// Null when none of this name is shown.
    template <typename Control> Control *control(const QString &name) const
    {
        for (Control *each : window->findChildren<Control *>()) {
            if (each->isVisible() && each->accessibleName() == name)
                return each;
        }
        return nullptr;
    }

    void typeOver(const QString &name, const QString &text) const
    {
        QLineEdit *field = nullptr;
        ASSERT_TRUE(eventually([&] { return (field = control<QLineEdit>(name)) && field->isEnabled(); })) << name;
        field->setFocus();
        field->selectAll();
        QTest::keyClick(field, Qt::Key_Backspace);
        QTest::keyClicks(field, text);
    }

    void enter(const QString &name, const QString &text) const
    {
        typeOver(name, text);
        QTest::keyClick(control<QLineEdit>(name), Qt::Key_Return);
    }

    void choose(const QString &name, const QString &item) const
    {
        auto *box = control<QComboBox>(name);
        const int wanted = box->findText(item);
        ASSERT_GE(wanted, 0) << item;
        while (box->currentIndex() != wanted)
            QTest::keyClick(box, box->currentIndex() < wanted ? Qt::Key_Down : Qt::Key_Up);
    }

    void click(const QString &button) const { clickButton(window.get(), button); }
    bool says(const QString &part) const { return !visibleTexts(window.get()).filter(part).isEmpty(); }
    [[nodiscard]] bool comesToSay(const QString &part) const
    {
        return eventually([&] { return says(part); });
    }

    std::unique_ptr<SettingsWindow> window;
};
