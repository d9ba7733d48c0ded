#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "notebooks/NotebookViewController.h"
#include "notebooks/document/NotebookFormat.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "tabcontent/NotebookTabViewController.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabs/TabsCoordinator.h"
#include "ui/Commands.h"

#include <QApplication>
#include <QFileDialog>
#include <QMenu>
#include <QPlainTextEdit>

namespace {

class NotebookTab : public testing::Test {
protected:
    NotebookTab()
    {
        showAndActivate(&contents);
        writeNotebook({ .cells = { { .id = "only", .source = "old" } } }, path);
        tabs.activateConnection(QUuid::createUuid());
        wait(NotebookTabViewController::open(path, &tabs, &store));
    }

    QPlainTextEdit *cell()
    {
        QPlainTextEdit *cell = nullptr;
        EXPECT_TRUE(eventually([&] {
            const auto *notebook = contents.findChild<NotebookViewController *>();
            return notebook && (cell = notebook->findChild<QPlainTextEdit *>());
        }));
        return cell;
    }

    ConnectionManager connections;
    TabsCoordinator tabs;
    NotebookStore store { TestRun::makeFolder() };
    TabContentContainer contents { tabs, [this](const TabModel &tab) -> TabViewController * {
                                      if (tab.kind.type() != TabKind::Type::notebook)
                                          return new SQLTabViewController(tab, tabs, connections);
                                      return new NotebookTabViewController(tab, tabs, connections, store);
                                  } };
    const QString path = TestRun::makeFolder() + "/report.bnnotebook";
};

}

TEST_F(NotebookTab, ACopyThatATabStillWritesOpensInNoOther)
{
    const QUuid holder = tabs.activeTab()->id;
    QPlainTextEdit *text = cell();
    writeNotebook({ .cells = { { .id = "only", .source = "a colleague's" } } }, path);
    text->insertPlainText("mine");
    ASSERT_TRUE(eventually([&] { return store.refresh(), !store.notebooks().isEmpty(); }));

    tabs.openQueryTab();
    const qsizetype count = tabs.activeTabSet()->tabs.size();
    wait(NotebookTabViewController::open(store.notebooks().first().path, &tabs, &store));
    EXPECT_EQ(tabs.activeTab()->id, holder);
    EXPECT_EQ(tabs.activeTabSet()->tabs.size(), count);
}

TEST_F(NotebookTab, NoKeyRunsACellWhileAnotherConnectionOpens)
{
    const auto *notebook = cell()->window()->findChild<NotebookViewController *>();
    const auto press = [this] { QTest::keyClick(cell(), Qt::Key_Return, Qt::ShiftModifier); };
    cell()->setFocus();
    notifications().post(brindleConnecting, { "Shop", ConnectOrigin::window, QUuid::createUuid() });
    press();
    EXPECT_EQ(notebook->document().cells.size(), 1) << "which would have gone on to the next cell";
    notifications().post(brindleConnectionFailed, {});
    press();
    EXPECT_EQ(notebook->document().cells.size(), 2);
}

TEST_F(NotebookTab, AsksBeforeItsExportIsGivenUp)
{
    cell()->setPlainText(QString("SELECT 1;\n").repeated(100'000)); // which takes its time
    cell()->setFocus();
    ASSERT_TRUE(dispatchCommand(Command::exportResults));
    chooseMenuItem(qobject_cast<QMenu *>(QApplication::activePopupWidget()), "Export as HTML…");
    auto *panel = qobject_cast<QFileDialog *>(waitForSheet());
    panel->setDirectory(TestRun::makeFolder());
    clickButton(panel, "&Save");
    ASSERT_TRUE(eventually([this] { return contents.currentChild()->isExporting(); }));
    auto isClosed = tabs.removeTab(tabs.activeTab()->id);
    EXPECT_TRUE(visibleTexts(waitForSheet()).contains("Stop the running export?"));
    clickButton(waitForSheet(), "Cancel");
    EXPECT_FALSE(wait(std::move(isClosed)));
}
