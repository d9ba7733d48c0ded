#include "connections/ConnectionManager.h"
#include "notebooks/NotebookViewController.h"
#include "notebooks/document/NotebookFormat.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "tabcontent/NotebookTabViewController.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabs/TabsCoordinator.h"

#include <QPlainTextEdit>

TEST(NotebookTab, ACopyThatATabStillWritesOpensInNoOther)
{
    ConnectionManager connections;
    TabsCoordinator tabs;
    NotebookStore store(TestRun::makeFolder());
    TabContentContainer contents(tabs, [&](const TabModel &tab) -> TabViewController * {
        if (tab.kind.type() != TabKind::Type::notebook)
            return new SQLTabViewController(tab, tabs, connections);
        return new NotebookTabViewController(tab, tabs, connections, store);
    });
    showAndActivate(&contents);

    const QString path = TestRun::makeFolder() + "/report.bnnotebook";
    writeNotebook({ .cells = { { .id = "only", .source = "old" } } }, path);
    tabs.activateConnection(QUuid::createUuid());
    wait(NotebookTabViewController::open(path, &tabs, &store));
    const QUuid holder = tabs.activeTab()->id;
    const NotebookViewController *notebook = nullptr;
    ASSERT_TRUE(eventually([&] { return notebook = contents.findChild<NotebookViewController *>(); }));
    writeNotebook({ .cells = { { .id = "only", .source = "a colleague's" } } }, path);
    notebook->findChild<QPlainTextEdit *>()->insertPlainText("mine");
    ASSERT_TRUE(eventually([&] { return store.refresh(), !store.notebooks().isEmpty(); }));

    tabs.openQueryTab();
    const qsizetype count = tabs.activeTabSet()->tabs.size();
    wait(NotebookTabViewController::open(store.notebooks().first().path, &tabs, &store));
    EXPECT_EQ(tabs.activeTab()->id, holder);
    EXPECT_EQ(tabs.activeTabSet()->tabs.size(), count);
}
