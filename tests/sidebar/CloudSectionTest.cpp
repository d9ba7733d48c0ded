#include "SidebarTest.h"
#include "cloud/ProjectConnection.h"
#include "cloud/views/CloudActions.h"
#include "support/Browser.h"
#include "support/CloudService.h"
#include "support/SQLTestDatabase.h"

#include <QAbstractButton>
#include <QApplication>
#include <QClipboard>
#include <QDialog>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class CloudSection : public SidebarTest {
protected:
    /// As at a start of the program.
    void showAccounts()
    {
        store = new CloudAccountStore(&window);
        auto *actions = new CloudActions(*store, manager, &window);
        QObject::connect(actions, &CloudActions::applicationNeeded, &window, [this] { ++applicationsNeeded; });
        sidebar->showCloudAccounts(*store, *actions);
    }

    QString notesOf(const QString &text) const { return row(text).data(Qt::AccessibleDescriptionRole).toString(); }

    [[nodiscard]] bool comesToSay(const QString &text, const QString &notes) const
    {
        return eventually([&] { return notesOf(text).startsWith(notes); });
    }

    QDialog *openEditorAtCloudPage()
    {
        notifications().post(brindleAddConnectionRequested);
        QDialog *editor = waitForSheet();
        QTest::keyClick(editor->findChild<QWidget *>("mode"), Qt::Key_Right);
        return editor;
    }

    CloudAccountStore *store = nullptr;
    int applicationsNeeded = 0;
};

}

TEST_F(CloudSection, WithoutAnAccountIsOneLinkAboveTheSchema)
{
    showAccounts();
    EXPECT_THAT(rows(), ElementsAre("CLOUD ACCOUNTS", " Connect Supabase"));
    click("Connect Supabase");
    EXPECT_TRUE(eventually([this] { return applicationsNeeded == 1; }));
    EXPECT_FALSE(tree->selectionModel()->hasSelection());

    connectTo(save(SQLTestDatabase(DatabaseType::sqlite, "CREATE TABLE notes (id)"), "Notes"));
    tree->clearFocus();
    sidebar->focusSchemaTree();
    EXPECT_EQ(tree->currentIndex().data(), "Tables (1)");
    savePictures(&window, "sidebar-cloud-empty");
}

TEST_F(CloudSection, ShowsTheProjectsRightAfterASignIn)
{
    const CloudService service;
    Browser browser;
    showAccounts();
    click("Connect Supabase");
    browser.signIn();
    ASSERT_TRUE(eventually([this] { return rows().contains("  Acme / shop"); }));

    doubleClick("acme@supabase");
    store->refresh(store->accounts().first().id);
    EXPECT_THAT(rows(), ElementsAre("CLOUD ACCOUNTS", " acme@supabase")) << "it stays as the user left it";
}

TEST_F(CloudSection, ListsProjectsWhenTheAccountIsOpenedAndMarksASavedPassword)
{
    const CloudService service;
    const QUuid accountID = CloudService::saveLinkedAccount();
    showAccounts();
    EXPECT_EQ(notesOf("acme@supabase"), "");
    EXPECT_THAT(service.requests(), testing::IsEmpty());
    doubleClick("acme@supabase");
    ASSERT_TRUE(comesToSay("acme@supabase", "2 projects"));
    EXPECT_THAT(rows(), ElementsAre("CLOUD ACCOUNTS", " acme@supabase", "  Acme / shop", "  Acme / blog"));

    const CloudProject blog = store->projects(accountID)->last();
    wait(store->savePassword(blog, "sesame"));
    EXPECT_EQ(notesOf("Acme / blog"), "eu-west-1, Password cached");
    savePictures(&window, "sidebar-cloud");
    choose(openMenu("Acme / blog"), "Copy connection string");
    EXPECT_EQ(QApplication::clipboard()->text(), blog.connectionString());
    choose(openMenu("Acme / blog"), "Forget saved password");
    EXPECT_TRUE(eventually([this] { return notesOf("Acme / blog") == "eu-west-1"; }));
    choose(openMenu("Acme / blog"), "Pin as Connection…");
    EXPECT_EQ(manager.connections().value(0).name, "Acme / blog");
    EXPECT_FALSE(frontSheet());

    click("acme@supabase");
    for (int step = 0; step < 2; ++step)
        QTest::keyClick(tree, Qt::Key_Down);
    EXPECT_EQ(tree->currentIndex().data(), "Acme / blog");
    QCoreApplication::processEvents();
    EXPECT_FALSE(frontSheet()) << "whoever passes by opens nothing";
    QTest::keyClick(tree, Qt::Key_Return);
    clickButton(waitForSheet(), "Cancel");
    click("Acme / blog");
    clickButton(waitForSheet(), "Cancel");
    choose(openMenu("Acme / blog"), "Refresh project list");
    EXPECT_EQ(notesOf("acme@supabase"), "Refreshing…");
    ASSERT_TRUE(comesToSay("acme@supabase", "2 projects"));
    EXPECT_EQ(tree->currentIndex().data(), "Acme / blog");
    EXPECT_FALSE(frontSheet());

    service.setProjects(R"([{ "id": "blogref", "name": "blog", "region": "eu-west-1", "status": "INACTIVE" }])");
    store->refresh(accountID);
    EXPECT_TRUE(eventually([this] { return notesOf("blog") == "paused"; }));
}

TEST_F(CloudSection, APausedProjectSaysSoBeforeThePasswordAndWhereItsConnectionFails)
{
    const CloudService service;
    const QUuid accountID = CloudService::saveLinkedAccount();
    service.setProjects(
        R"([{ "id": "blogref", "name": "blog", "status": "INACTIVE", "database": { "host": "127.54.9.9" } }])");
    showAccounts();
    EXPECT_THAT(projectAdvice({ .host = "aws-0-eu-west-1.pooler.supabase.com" }, *store).toStdString(),
                HasSubstr("If Supabase has paused the project"))
        << "the projects are not listed yet";
    store->refresh(accountID);
    ASSERT_TRUE(eventually([&] { return store->projects(accountID).has_value(); }));
    const CloudProject blog = store->projects(accountID)->first();

    notifications().post(brindleOpenCloudProject, { accountID, blog.id });
    EXPECT_THAT(visibleTexts(waitForSheet()), Contains(blog.advice()));
    clickButton(frontSheet(), "Cancel");

    const Connection pinned = blog.makeConnection();
    manager.saveConnection(pinned);
    wait(ConnectionSecrets::store(pinned, { .password = "sesame" }));
    const auto &failures = record(brindleConnectionFailed);
    sidebar->connectTo(pinned);
    ASSERT_TRUE(eventually([&] { return !failures.isEmpty() && frontSheet(); }));
    EXPECT_THAT(visibleTexts(frontSheet()),
                Contains("Could not connect to “blog”.\n" + blog.advice() + '\n' + failures[0].error));
}

TEST_F(CloudSection, AnAccountInTroubleOffersToReconnectAndCanBeDisconnected)
{
    const CloudService service;
    CloudService::saveLinkedAccount();
    service.revokeTokens();
    showAccounts();
    QMenu *menu = openMenu("acme@supabase");
    EXPECT_THAT(titles(menu), ElementsAre("Refresh", "", "Disconnect", "Link another Supabase account"));
    choose(menu, "Refresh");
    ASSERT_TRUE(comesToSay("acme@supabase", "Reconnect"));
    QDialog *editor = openEditorAtCloudPage();
    savePictures(&window, "editor-cloud-trouble");
    clickButton(editor, "Cancel");

    menu = openMenu("acme@supabase");
    EXPECT_THAT(titles(menu), Contains("Reconnect…"));
    tree->setFocus();
    choose(menu, "Disconnect");
    row("Connect Supabase");
    EXPECT_EQ(tree->currentIndex().data(), "Connect Supabase");
}

TEST_F(CloudSection, TheEditorOffersTheProjectsAndHandsOverToTheirSheet)
{
    const CloudService service;
    CloudService::saveLinkedAccount();
    showAccounts();
    const QPointer<QDialog> editor = openEditorAtCloudPage();
    ASSERT_TRUE(eventually([&editor] { return findButton(editor, "Acme / blog"); }));
    savePictures(&window, "editor-cloud");

    const auto &requests = record(brindleOpenCloudProject);
    clickButton(editor, "Acme / blog");
    ASSERT_EQ(requests.size(), 1);
    EXPECT_EQ(requests[0].projectID, "blogref");
    EXPECT_TRUE(eventually([&editor] { return !editor && frontSheet(); }));
}

TEST_F(CloudSection, TheEditorKeepsItsFormAndSavesNothingFromTheCloudPage)
{
    showAccounts();
    notifications().post(brindleAddConnectionRequested);
    QDialog *editor = waitForSheet();
    QTest::keyClicks(editor->focusWidget(), "postgresql://mina@127.0.0.1:1/ledger");
    savePictures(&window, "editor-manual");
    auto *mode = editor->findChild<QWidget *>("mode");
    QTest::keyClick(mode, Qt::Key_Right);
    savePictures(&window, "editor-cloud-empty");
    QTest::keyClick(mode, Qt::Key_Return);
    EXPECT_TRUE(mode->isEnabled());

    const auto &requests = record(brindleStartCloudLink);
    clickButton(editor, "Connect Supabase");
    ASSERT_EQ(requests.size(), 1);
    EXPECT_FALSE(requests[0].forcePromptLogin);
    EXPECT_EQ(applicationsNeeded, 1);
    EXPECT_TRUE(manager.connections().isEmpty());

    QTest::keyClick(mode, Qt::Key_Left);
    clickButton(editor, "Save");
    EXPECT_TRUE(eventually([this] { return manager.connections().value(0).database == "ledger"; }));
}
