#include "ui/accessibility/AccessibleContent.h"

#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/forms/FormRow.h"

#include <QComboBox>
#include <QListWidget>
#include <QSignalSpy>
#include <QTableWidget>
#include <QTest>

TEST(AccessibleContent, SegmentsAreNamedPressedAndFollowTheKeyboard)
{
    for (const bool isMomentary : { false, true }) {
        SegmentedPicker picker({ "Data", "Structure", "DDL" });
        picker.setMomentary(isMomentary);
        const QSignalSpy picked(&picker, &SegmentedPicker::picked);
        showAndActivate(&picker, 300, 40);

        QAccessibleInterface *group = QAccessible::queryAccessibleInterface(&picker);
        ASSERT_EQ(group->childCount(), 3);
        QAccessibleInterface *last = group->child(2);
        EXPECT_EQ(group->indexOfChild(last), 2);
        EXPECT_EQ(last->text(QAccessible::Name), "DDL");
        EXPECT_EQ(last->role(), isMomentary ? QAccessible::PushButton : QAccessible::RadioButton);
        EXPECT_EQ(group->childAt(last->rect().center().x(), last->rect().center().y()), last);
        EXPECT_FALSE(last->state().checked);
        last->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
        EXPECT_EQ(picked.last(), QVariantList { 2 });
        EXPECT_EQ(last->state().checked, !isMomentary);

        picker.setCurrentIndex(0);
        picker.setFocus(Qt::TabFocusReason);
        EXPECT_EQ(group->focusChild(), group->child(0));
        QTest::keyClick(&picker, Qt::Key_Right);
        EXPECT_EQ(group->focusChild(), group->child(1));
        EXPECT_TRUE(group->child(1)->state().focused);
        if (isMomentary) {
            EXPECT_EQ(picked.count(), 1) << "opened by passing over it";
            QTest::keyClick(&picker, Qt::Key_Return);
        }
        EXPECT_EQ(picked.last(), QVariantList { 1 });
    }
}

TEST(AccessibleContent, TheKeyboardIsInARowACellOrASegment)
{
    QListWidget list;
    list.addItems({ "apple", "pear", "fig" });
    list.setCurrentRow(1);
    QTableWidget table(2, 2);
    table.setItem(1, 1, new QTableWidgetItem("fresh"));
    table.setCurrentCell(1, 1);
    SegmentedPicker picker({ "Data", "Structure" });
    picker.setCurrentIndex(1);
    for (const auto &[control, part] :
         { std::pair<QWidget *, QString>(&list, "pear"), { &table, "fresh" }, { &picker, "Structure" } }) {
        showAndActivate(control, 300, 200);
        control->setFocus();
        EXPECT_EQ(partWithKeyboard(control)->text(QAccessible::Name), part);
    }
}

TEST(AccessibleContent, WindowsAndNamedGroupsHaveARole)
{
    QWidget window;
    QWidget group(&window), spacer(&window);
    group.setAccessibleName("Query results");
    const auto roleOf = [](QWidget &widget) { return QAccessible::queryAccessibleInterface(&widget)->role(); };
    EXPECT_EQ(roleOf(window), QAccessible::Window);
    EXPECT_EQ(roleOf(group), QAccessible::Grouping);
    EXPECT_EQ(roleOf(spacer), QAccessible::Client);
}

TEST(AccessibleContent, ComboBoxesSayWhatTheyAreFor)
{
    auto *box = new QComboBox;
    box->addItems({ "Development", "Production" });
    const FormRow row("Environment", { box });
    const QAccessibleInterface *spoken = QAccessible::queryAccessibleInterface(box);
    EXPECT_EQ(spoken->text(QAccessible::Name), "Environment: Development");
    box->setCurrentIndex(1);
    EXPECT_EQ(spoken->text(QAccessible::Name), "Environment: Production");
    EXPECT_EQ(spoken->role(), QAccessible::ComboBox);
}
