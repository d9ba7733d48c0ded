#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/Commands.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QLineEdit>
#include <QMenu>

namespace {

TEST(LinePaste, DropsTheBreakAfterACopiedCellAndKeepsThoseWithin)
{
    QWidget window;
    auto *field = new QLineEdit(&window);
    showAndActivate(&window);
    const std::pair<const char *, std::function<void()>> ways[] {
        { "the key", [field] { QTest::keyClick(field, Qt::Key_V, Qt::ControlModifier); } },
        { "the command", [] { EXPECT_TRUE(dispatchCommand(Command::paste)); } },
        { "the menu", [field] { chooseMenuItem(openContextMenu(field), "&Paste"); } },
    };
    for (const auto &[copied, pasted] : { std::pair<QString, QString> { "04711\r\n", "04711" },
                                          { "04711\n", "04711" },
                                          { "a\r\nb\r\n\r\n", "a\r\nb\r\n" },
                                          { "a", "a" },
                                          { "\n", "" } }) {
        QGuiApplication::clipboard()->setText(copied);
        for (const auto &[way, paste] : ways) {
            field->setText("before");
            field->selectAll();
            // A menu gives the focus back with some delay.
            ASSERT_TRUE(eventually([&] {
                window.activateWindow();
                field->setFocus();
                return field->hasFocus();
            }));
            paste();
            EXPECT_EQ(field->text(), pasted) << way;
        }
    }
}

}
