#include "cloud/views/CloudAccountConnectSheet.h"

#include "cloud/ProjectConnection.h"
#include "cloud/views/CloudAppearance.h"
#include "platform/waiting/Await.h"
#include "platform/Error.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/LinkButton.h"
#include "ui/controls/InlineButton.h"
#include "ui/controls/MessageLabel.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>
#include <QToolButton>

using namespace DesignTokens;

namespace {

QLayout *makeSubtitle(const CloudProject &project, CloudProvider provider)
{
    QStringList parts { providerName(provider), project.orgName.value_or(""), project.region.value_or("") };
    parts.removeAll("");
    QHBoxLayout *row = flushRow();
    row->setSpacing(Metric::gap);
    row->addWidget(new SymbolView(providerSymbol(provider), providerColor(provider)));
    row->addWidget(new ElidedLabel(parts.join(" · "), Font::small(), Color::secondaryLabel), 1);
    return row;
}

QVBoxLayout *makeTitledField(const QString &title, const QWidgetList &controls)
{
    controls.first()->setAccessibleName(title);
    QHBoxLayout *row = flushRow();
    row->setSpacing(4);
    for (QWidget *control : controls)
        row->addWidget(control);
    QVBoxLayout *column = flushColumn();
    column->setSpacing(4);
    column->addWidget(new Label(title));
    column->addLayout(row);
    return column;
}

QUrl dashboardURL(const CloudProject &project, CloudProvider provider)
{
    const QString pattern = provider == CloudProvider::neon
        ? "https://console.neon.tech/app/projects/%1"
        : "https://supabase.com/dashboard/project/%1/settings/database";
    return { pattern.arg(QString(QUrl::toPercentEncoding(project.id))) };
}

QWidget *makeDetails(const CloudProject &project)
{
    auto *details = new QWidget;
    auto *rows = new QFormLayout(details);
    rows->setContentsMargins(Metric::sectionGap, 0, 0, 0);
    rows->setHorizontalSpacing(Metric::controlPadding);
    rows->setVerticalSpacing(4);
    rows->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow); // a host may need the whole line
    const auto add = [rows](const QString &title, const QString &text) {
        auto *value = new MessageLabel(Font::monoCaption());
        value->setText(text);
        rows->addRow(new Label(title, Font::caption(), Color::secondaryLabel), value);
    };
    add("Host", project.host);
    add("Port", QString::number(project.port));
    add("User", project.user);
    add("Database", project.database);
    add("SSL", rawValue(project.sslMode));
    add("Project ID", project.id);
    return details;
}

}

CloudAccountConnectSheet::CloudAccountConnectSheet(const CloudProject &project, CloudProvider provider,
                                                   Handlers handlers, QWidget *window)
    : Sheet("Connect to " + project.displayName, window),
      m_handlers(std::move(handlers)),
      m_displayName(new QLineEdit),
      m_password(new QLineEdit),
      m_remember(new QCheckBox("Save in the key ring")),
      m_failure(new MessageLabel(Font::body(), Color::error)),
      m_status(new ElidedLabel)
{
    setFixedWidth(520);
    content()->addLayout(makeSubtitle(project, provider));
    m_displayName->setPlaceholderText("e.g. prod-eu");
    content()->addLayout(makeTitledField("Display name (optional)", { m_displayName }));
    addPasswordField(project, provider);
    m_remember->setChecked(true);
    content()->addWidget(m_remember);
    addDetails(project);
    addFooter();
    showFailure(project.advice());
    updateButtons();
    m_displayName->setFocus();
}

void CloudAccountConnectSheet::addPasswordField(const CloudProject &project, CloudProvider provider)
{
    QToolButton *eye = makeSymbolButton("eye", {}, Metric::controlHeight);
    const auto showPassword = [this, eye](bool isShown) {
        m_password->setEchoMode(isShown ? QLineEdit::Normal : QLineEdit::Password);
        eye->setIcon(symbol(isShown ? "eye.slash" : "eye"));
        eye->setToolTip(isShown ? "Hide password" : "Show password");
        eye->setAccessibleName(eye->toolTip());
    };
    showPassword(false);
    connect(eye, &QToolButton::clicked, this, [=, this] { showPassword(m_password->echoMode() != QLineEdit::Normal); });
    connect(m_password, &QLineEdit::textChanged, this, &CloudAccountConnectSheet::updateButtons);

    QVBoxLayout *field = makeTitledField("Database password", { m_password, eye });
    const QString linkTitle = "Find it in " + providerName(provider) + " Dashboard";
    field->addWidget(makeLinkButton(linkTitle, dashboardURL(project, provider)), 0, Qt::AlignLeft);
    content()->addLayout(field);
}

void CloudAccountConnectSheet::addDetails(const CloudProject &project)
{
    QWidget *details = makeDetails(project);
    content()->addWidget(makeDisclosureButton("Connection details", details), 0, Qt::AlignLeft);
    content()->addWidget(details);
}

void CloudAccountConnectSheet::addFooter()
{
    footer()->addWidget(m_failure);

    m_test = addSideButton("Test Connection");
    auto *testKey = new QShortcut(Qt::CTRL | Qt::Key_T, this, m_test, &QPushButton::click);
    m_test->setToolTip(testKey->key().toString(QKeySequence::NativeText));
    connect(m_test, &QPushButton::clicked, this, [this] { launch(test()); });
    addSideNote(m_status);
    connect(addButton("Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    m_connect = addDefaultButton("Connect");
    connect(m_connect, &QPushButton::clicked, this, [this] { launch(connectToProject()); });
}

void CloudAccountConnectSheet::done(int result)
{
    m_operation.stop();
    Sheet::done(result);
}

QCoro::Task<> CloudAccountConnectSheet::test()
{
    const auto stop = m_operation.begin();
    if (co_await perform(Step::test, m_handlers.onTest(m_password->text(), stop), stop)) {
        m_status->setText("✓ Connected");
        m_status->setColor(Color::success);
    }
}

QCoro::Task<> CloudAccountConnectSheet::connectToProject()
{
    const auto stop = m_operation.begin();
    const CloudProjectLogin login { m_password->text(), m_remember->isChecked(), m_displayName->text().trimmed() };
    if (co_await perform(Step::connect, m_handlers.onConnect(login, stop), stop))
        accept();
}

QCoro::Task<bool> CloudAccountConnectSheet::perform(Step step, QCoro::Task<> work, std::stop_token stop)
{
    m_isBusy = true;
    m_password->setFocus(); // from a button that is about to be disabled it would wander to "Cancel"
    updateButtons();
    m_status->setText(step == Step::test ? "Testing…" : "Connecting…");
    m_status->setColor(Color::secondaryLabel);
    m_failure->hide();
    QString failure;
    try {
        co_await awaitFor(this, std::move(work));
    } catch (const std::exception &error) {
        // A test shows the server's own words: it also refuses a login for a barred address or an unknown user.
        failure = step == Step::connect && isRefusedLogin(error)
            ? "Could not connect — check the password and try again."
            : errorExcerpt(errorMessage(error));
    }
    if (stop.stop_requested())
        co_return false;
    m_isBusy = false;
    updateButtons();
    m_status->clear();
    showFailure(failure);
    co_return failure.isEmpty();
}

void CloudAccountConnectSheet::showFailure(const QString &text)
{
    m_failure->setText(text);
    m_failure->setHidden(text.isEmpty());
}

void CloudAccountConnectSheet::updateButtons()
{
    for (QPushButton *button : { m_test, m_connect })
        button->setEnabled(!m_isBusy && !m_password->text().isEmpty());
}
