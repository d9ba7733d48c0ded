#include "ui/overlays/SavePanel.h"

#include "platform/files/Files.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QDir>
#include <QLineEdit>
#include <QListView>
#include <QPushButton>

namespace {

class PathPanels : public testing::Test {
protected:
    PathPanels()
    {
        QDir(folder).mkdir("reports");
        writeFileAtomically(folder + "/a.sql", "a");
        showAndActivate(&window);
    }

    static void click(QFileDialog *panel, const QString &name)
    {
        auto *list = panel->findChild<QListView *>("listView");
        QModelIndex item;
        const auto isListed = [&] {
            const auto found
                = list->model()->match(list->model()->index(0, 0, list->rootIndex()), Qt::DisplayRole, name);
            item = found.value(0);
            return item.isValid() && list->visualRect(item).isValid();
        };
        ASSERT_TRUE(eventually(isListed)) << name;
        QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->visualRect(item).center());
    }

    /// Which reads "Open" while a folder is chosen.
    static void pressMainButton(QFileDialog *panel)
    {
        for (auto *button : panel->findChildren<QPushButton *>()) {
            if (button->isDefault())
                return button->click();
        }
    }

    const QString folder = TestRun::makeFolder();
    QWidget window;
};

}

TEST_F(PathPanels, EnterTheFolderThatIsChosen)
{
    auto *saving = new SavePanel(&window, "Export");
    saving->setFileType("CSV", "csv");
    saving->setDirectory(folder);
    saving->selectFile("orders.csv");
    auto path = saving->askForPath();
    click(saving, "reports");
    pressMainButton(saving);
    EXPECT_EQ(saving->directory().path(), folder + "/reports");
    ASSERT_TRUE(saving->isVisible());
    EXPECT_EQ(saving->findChild<QLineEdit *>("fileNameEdit")->text(), "orders.csv");
    pressMainButton(saving);
    EXPECT_EQ(wait(std::move(path)), folder + "/reports/orders.csv");

    auto *typing = new SavePanel(&window, "Export");
    typing->setFileType("CSV", "csv");
    typing->setDirectory(folder);
    path = typing->askForPath();
    click(typing, "reports");
    auto *name = typing->findChild<QLineEdit *>("fileNameEdit");
    typing->activateWindow();
    name->setFocus();
    ASSERT_TRUE(eventually([name] { return name->hasFocus(); }));
    name->selectAll();
    QTest::keyClicks(name, "later.csv");
    pressMainButton(typing);
    EXPECT_EQ(wait(std::move(path)), folder + "/later.csv");

    auto *opening = new PathPanel(&window, "Open", folder);
    opening->open();
    click(opening, "a.sql");
    click(opening, "reports");
    pressMainButton(opening);
    ASSERT_TRUE(opening->isVisible());
    EXPECT_EQ(opening->directory().path(), folder + "/reports");
    opening->close();
}
