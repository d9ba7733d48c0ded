#include "CloudTest.h"
#include "cloud/ProjectConnection.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "ui/feedback/ToastView.h"

#include <QAbstractButton>
#include <QLabel>
#include <QLineEdit>
#include <QTcpServer>
#include <QTcpSocket>

using testing::HasSubstr;

namespace {

const QString password = CloudService::shopPassword;

class OpenProject : public CloudTest {
protected:
    void SetUp() override
    {
        start();
        ASSERT_EQ(refresh(), CloudAccountStatus::connected);
    }

    static QLineEdit *field(const QString &name)
    {
        const auto fields = waitForSheet()->findChildren<QLineEdit *>();
        return *std::ranges::find(fields, name, &QWidget::accessibleName);
    }

    static void enterPassword(const QString &text)
    {
        field("Database password")->setText(text);
        QTest::keyClick(field("Database password"), Qt::Key_Return);
    }

    [[nodiscard]] bool comesToAnnounce(const QString &connectionName) const
    {
        return eventually([&] {
            return std::ranges::any_of(window->findChildren<ToastView *>(), [&](const ToastView *toast) {
                return toast->accessibleName() == "Connection saved"
                    && toast->accessibleDescription() == connectionName;
            });
        });
    }

    std::optional<QString> projectPassword() const { return wait(keychainRead(secretName(id, "dbpassword.shopref"))); }
    std::optional<QString> connectionPassword() const
    {
        return wait(ConnectionSecrets::read(connections.connections().at(0))).password;
    }

    CloudService service { CloudService::Databases::shop };
    const QUuid id = CloudService::saveLinkedAccount();
};

TEST_F(OpenProject, AsksForThePasswordAndLeavesAConnectionThatWorks)
{
    notifications().post(brindleOpenCloudProject, { id, "shopref" });
    actions->openCloudProject(project());
    EXPECT_FALSE(findButton(waitForSheet(), "Connect")->isEnabled());

    enterPassword(password.trimmed());
    EXPECT_TRUE(comesToSay("Could not connect — check the password and try again."));
    clickButton(&*window, "Connection details");
    EXPECT_TRUE(comesToSay("shopref"));
    savePictures(&*window, "cloud-connect-sheet");

    clickButton(&*window, "Test Connection");
    EXPECT_TRUE(comesToSay("password authentication failed"));
    field("Database password")->setText(password);
    QTest::keyClick(field("Database password"), Qt::Key_T, Qt::ControlModifier);
    EXPECT_TRUE(comesToSay("✓ Connected"));
    EXPECT_TRUE(connections.connections().isEmpty());

    field("Display name (optional)")->setText(" prod-eu ");
    clickButton(&*window, "Connect");
    ASSERT_TRUE(comesToAnnounce("prod-eu"));
    EXPECT_FALSE(frontSheet()) << "two requests for one project give one sheet";
    EXPECT_FALSE(connections.activeConnection());
    EXPECT_TRUE(store->hasSavedPassword(project()));
    EXPECT_EQ(projectPassword(), password);

    ASSERT_EQ(connections.connections().size(), 1);
    EXPECT_EQ(connections.connections()[0].name, "prod-eu");
    wait(connections.connect(connections.connections()[0]));
    wait(connections.disconnect());

    actions->forgetPassword(project());
    EXPECT_TRUE(eventually([this] { return !store->hasSavedPassword(project()); }));
    EXPECT_EQ(connectionPassword(), password);
}

TEST_F(OpenProject, ShowsALongHostWhole)
{
    actions->openCloudProject(project(1));
    ASSERT_TRUE(comesToSay("Connect to blog"));
    clickButton(&*window, "Connection details");
    const auto labels = window->findChildren<QLabel *>();
    const auto host = std::ranges::find(labels, "aws-1-eu-west-1.pooler.supabase.com", &QLabel::text);
    ASSERT_NE(host, labels.end());
    EXPECT_TRUE(eventually([&] { return (*host)->height() >= (*host)->heightForWidth((*host)->width()); }));
}

TEST_F(OpenProject, RemembersForTheProjectOnlyWhenAskedTo)
{
    actions->openCloudProject(project());
    QTest::keyClick(findButton(waitForSheet(), "Save in the key ring"), Qt::Key_Space);
    enterPassword(password);
    ASSERT_TRUE(comesToAnnounce("shop"));
    EXPECT_EQ(projectPassword(), std::nullopt);
    EXPECT_EQ(connectionPassword(), password);
}

TEST_F(OpenProject, LeavesTheMatchingConnectionAsTheUserHasSetIt)
{
    actions->pin(project());
    Connection pinned = connections.connections().at(0);
    EXPECT_EQ(pinned.name, "Acme / shop");
    EXPECT_EQ(connectionPassword(), std::nullopt);
    pinned.name = "Our shop";
    pinned.environment = ConnectionEnvironment::production;
    pinned.sslMode = SSLMode::prefer;
    connections.saveConnection(pinned);

    actions->pin(project());
    EXPECT_EQ(connections.connections(), QList { pinned });

    wait(store->savePassword(project(), password));
    actions->openCloudProject(project());
    ASSERT_TRUE(comesToAnnounce("Our shop"));
    EXPECT_EQ(connections.connections(), QList { pinned });
    EXPECT_EQ(connectionPassword(), password);

    Connection moved = project(1).makeConnection();
    moved.host = "aws-0-eu-west-1.pooler.supabase.com";
    connections.saveConnection(moved);
    moved.host = project(1).host;
    moved.name = "blog-eu";
    EXPECT_EQ(saveProjectConnection(connections, project(1), "blog-eu"), moved);

    // Of this one the provider does not say where it is.
    service.setProjects(R"([{"id": "newsref", "name": "news", "region": "eu-west-1"}])");
    ASSERT_EQ(refresh(), CloudAccountStatus::connected);
    Connection working = project().makeConnection();
    working.host = "aws-1-eu-west-1.pooler.supabase.com";
    connections.saveConnection(working);
    EXPECT_EQ(saveProjectConnection(connections, project(), {}), working);
}

TEST_F(OpenProject, ForgetsASavedPasswordOnlyWhenTheServerRefusesIt)
{
    wait(store->savePassword(project(), "outdated"));
    actions->openCloudProject(project());
    EXPECT_TRUE(comesToSay("Connect to shop"));
    EXPECT_EQ(projectPassword(), std::nullopt);

    service.stop();
    enterPassword(password);
    EXPECT_TRUE(comesToSay("Connection failed: "));
    clickButton(&*window, "Cancel");

    wait(store->savePassword(project(), password));
    actions->openCloudProject(project());
    EXPECT_THAT(takeAlert().toStdString(), HasSubstr("Could not connect to shop: Connection failed: "));
    EXPECT_EQ(projectPassword(), password);

    KeyRing::lock();
    actions->openCloudProject(project());
    EXPECT_THAT(takeAlert().toStdString(), HasSubstr("The key ring is locked."));
    EXPECT_TRUE(connections.connections().isEmpty());
}

TEST_F(OpenProject, WarnsWhenThePasswordCouldNotBeSaved)
{
    KeyRing::lock();
    actions->openCloudProject(project());
    enterPassword(password);
    EXPECT_THAT(takeAlert().toStdString(), HasSubstr("The password was not saved"));
    EXPECT_EQ(connections.connections().size(), 1);
}

TEST_F(OpenProject, SaysWhenThePasswordCouldNotBeForgotten)
{
    wait(store->savePassword(project(), password));
    const std::pair<void (*)(), QString> cases[] { { KeyRing::lock, "The key ring is locked." },
                                                   { KeyRing::stop, "This desktop has no key ring" } };
    for (const auto &[spoil, reason] : cases) {
        spoil();
        actions->forgetPassword(project());
        EXPECT_TRUE(takeAlert().startsWith("Could not forget the password: " + reason)) << reason;
        EXPECT_TRUE(store->hasSavedPassword(project()));
    }
}

TEST_F(OpenProject, CancelStopsTheConnect)
{
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    CloudProject slow = project();
    slow.host = "127.0.0.1";
    slow.port = silent.serverPort();
    settings().setValue(UserSettings::connectionTimeoutSeconds, 600);
    actions->openCloudProject(slow);
    enterPassword(password);
    ASSERT_TRUE(eventually([&] { return silent.hasPendingConnections(); }));
    const QTcpSocket *login = silent.nextPendingConnection();

    clickButton(&*window, "Cancel");
    EXPECT_TRUE(eventually([login] { return login->state() == QAbstractSocket::UnconnectedState; }));
    EXPECT_TRUE(connections.connections().isEmpty());
    EXPECT_EQ(projectPassword(), std::nullopt);
}

}
