#include "cloud/views/CloudActions.h"

#include "cloud/CloudErrors.h"
#include "cloud/CloudSecrets.h"
#include "cloud/ProjectConnection.h"
#include "cloud/SupabaseProvider.h"
#include "cloud/views/CloudAccountConnectSheet.h"
#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "ui/Labels.h"
#include "ui/feedback/Spinner.h"
#include "ui/feedback/ToastManager.h"
#include "ui/overlays/Alerts.h"

#include <QApplication>
#include <QBoxLayout>
#include <QPushButton>

using namespace DesignTokens;

/// Nothing reports a browser tab that was closed, so the user needs a way out.
static Sheet *makeWaitingSheet(QWidget *window)
{
    auto *sheet = new Sheet("Waiting for the browser…", window);
    sheet->setFixedWidth(420);
    auto *row = new QHBoxLayout;
    row->setSpacing(Metric::gap);
    row->addWidget(new Spinner);
    row->addWidget(new Label("Sign in to Supabase there, and allow access.", Font::body(), Color::secondaryLabel), 1);
    sheet->content()->addLayout(row);
    QObject::connect(sheet->addButton("Cancel"), &QPushButton::clicked, sheet, &QDialog::reject);
    return sheet;
}

CloudActions::CloudActions(CloudAccountStore &store, ConnectionManager &connections, QWidget *view)
    : QObject(view),
      m_store(store),
      m_connections(connections),
      m_view(view),
      m_toasts(new ToastManager(view))
{
    // Queued, so that the sheet of a sign-in has closed.
    connect(
        &store, &CloudAccountStore::saveFailed, this,
        [this](const QString &reason) { showAlert(windowInUse(), "Could not save the cloud accounts", reason); },
        Qt::QueuedConnection);
    notifications().observe(brindleStartCloudLink, this, [this](const CloudLinkRequest &request) {
        if (request.provider == rawValue(CloudProvider::supabase))
            startCloudLink(request.forcePromptLogin);
    });
    notifications().observe(brindleOpenCloudProject, this, [this](const CloudProjectRequest &request) {
        const auto projects = m_store.projects(request.accountID).value_or(QList<CloudProject>());
        if (const auto found = std::ranges::find(projects, request.projectID, &CloudProject::id);
            found != projects.end())
            openCloudProject(*found);
    });
}

/// Accounts are also linked and disconnected from the settings window.
QWidget *CloudActions::windowInUse() const
{
    return QApplication::activeWindow() ? QApplication::activeWindow() : m_view->window();
}

QCoro::Task<> CloudActions::alertOnFailure(QString title, QCoro::Task<> work)
{
    try {
        co_await awaitFor(this, std::move(work));
    } catch (const std::exception &error) {
        showAlert(windowInUse(), title, errorMessage(error));
    }
}

// Accounts

void CloudActions::startCloudLink(bool forcePromptLogin)
{
    if (SupabaseProvider::isSetUp())
        launch(link(forcePromptLogin));
    else
        emit applicationNeeded();
}

QCoro::Task<> CloudActions::link(bool forcePromptLogin)
{
    const QPointer<QWidget> window = windowInUse();
    const QPointer<Sheet> sheet = makeWaitingSheet(window);
    connect(sheet, &QDialog::rejected, &m_store, &CloudAccountStore::stopLinking);
    sheet->open();
    sheet->focusMainButton(); // there is none, and a second Return must not press "Cancel"
    QString title, failure;
    try {
        co_await awaitFor(this, m_store.link(forcePromptLogin));
    } catch (const std::exception &error) {
        title = dynamic_cast<const AlreadyLinked *>(&error) ? "Already linked" : "Could not link Supabase";
        if (!isCancellation(error))
            failure = errorMessage(error);
    }
    if (sheet)
        sheet->accept();
    if (!failure.isEmpty())
        showAlert(window ? window.data() : m_view, title, failure);
}

void CloudActions::disconnectAccount(const QUuid &accountID) { launch(disconnect(accountID)); }

QCoro::Task<> CloudActions::disconnect(QUuid accountID)
{
    if (co_await awaitFor(this, hasKeyRing())) {
        co_await alertOnFailure("Could not disconnect the account", m_store.disconnectAccount(accountID));
    } else if (co_await awaitFor(this,
                                 confirmDestructive(windowInUse(), "Remove the account from the list?",
                                                    "This desktop has no key ring. If the account's sign-in and "
                                                    "passwords were saved in one, they stay there.",
                                                    "Remove Account", alwaysSo))) {
        m_store.forgetAccount(accountID);
    }
}

// Projects

void CloudActions::pin(const CloudProject &project)
{
    if (const auto saved = savedConnectionTo(project, m_connections))
        return m_toasts->show("It is a connection already", saved->name, ToastStyle::info);
    try {
        m_connections.saveConnection(project.makeConnection());
        m_toasts->show("Connection saved", project.qualifiedName());
    } catch (const std::exception &error) {
        showAlert(m_view, "Could not save the connection", errorMessage(error));
    }
}

void CloudActions::forgetPassword(const CloudProject &project)
{
    launch(alertOnFailure("Could not forget the password", m_store.forgetPassword(project)));
}

void CloudActions::openCloudProject(const CloudProject &project)
{
    if (const auto account = m_store.account(project.accountID); account && !m_opening.contains(project.id))
        launch(open(project, account->provider));
}

QCoro::Task<> CloudActions::open(CloudProject project, CloudProvider provider)
{
    m_opening.insert(project.id);
    try {
        if (!co_await connectWithSavedPassword(project))
            co_await askForPassword(project, provider);
    } catch (const std::exception &error) {
        showAlert(m_view, "Could not connect to " + project.displayName, errorMessage(error));
    }
    m_opening.remove(project.id);
}

/// False when there is none, or when the server has refused it and it is forgotten.
QCoro::Task<bool> CloudActions::connectWithSavedPassword(CloudProject project)
{
    const auto password = co_await awaitFor(this, CloudSecrets::read(CloudSecrets::passwordAccount(project)));
    if (!password)
        co_return false;
    m_toasts->show("Connecting…", project.qualifiedName(), ToastStyle::info);
    try {
        const CloudProjectLogin login { .password = *password };
        co_await attemptConnect(project, login, {});
        co_return true;
    } catch (const std::exception &error) {
        if (!isRefusedLogin(error))
            throw;
    }
    co_await awaitFor(this, m_store.forgetPassword(project));
    co_return false;
}

QCoro::Task<> CloudActions::askForPassword(CloudProject project, CloudProvider provider)
{
    const CloudAccountConnectSheet::Handlers handlers {
        .onTest = std::bind_front(testCloudProjectConnection, &m_connections, project),
        .onConnect = std::bind_front(&CloudActions::attemptConnect, this, project),
    };
    co_await awaitFor(
        this, openAndAwait(new CloudAccountConnectSheet(project, provider, handlers, m_view->window()), alwaysSo));
}

QCoro::Task<> CloudActions::attemptConnect(CloudProject project, CloudProjectLogin login, std::stop_token stop)
{
    co_await awaitFor(this, testCloudProjectConnection(&m_connections, project, login.password, stop));
    launch(savePasswords(saveProjectConnection(m_connections, project, login.displayName), project, login));
}

/// The connection keeps its password in any case; the project only when the user wants that.
QCoro::Task<> CloudActions::savePasswords(Connection connection, CloudProject project, CloudProjectLogin login)
{
    try {
        const ConnectionSecrets secrets { .password = login.password };
        co_await awaitFor(this, ConnectionSecrets::store(connection, secrets));
        if (login.rememberInKeychain)
            co_await awaitFor(this, m_store.savePassword(project, login.password));
        m_toasts->show("Connection saved", connection.name);
    } catch (const std::exception &error) {
        showAlert(m_view, "The password was not saved",
                  QString("The connection “%1” is saved, but its password is not. %2")
                      .arg(connection.name, errorMessage(error)));
    }
}
