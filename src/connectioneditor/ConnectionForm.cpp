#include "connectioneditor/ConnectionForm.h"

#include "connectioneditor/FilePanels.h"
#include "connections/ssh/SSHConfigResolver.h"
#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "ui/look/DatabaseEngineIcon.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/forms/FormRow.h"
#include "ui/controls/InlineButton.h"

#include <QApplication>
#include <QCheckBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

QPushButton *makeButton(const char *name, const QString &text)
{
    auto *button = new QPushButton(text);
    button->setObjectName(name);
    button->setAutoDefault(false);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

QLineEdit *withPlaceholder(const QString &text, QLineEdit *field)
{
    field->setPlaceholderText(text);
    return field;
}

QLineEdit *withAccessibleName(const QString &name, QLineEdit *field)
{
    field->setAccessibleName(name);
    return field;
}

QWidgetList addressControls(QLineEdit *host, QLineEdit *port)
{
    port->setFixedWidth(72);
    return { host, new Label("Port"), port };
}

FormBindings::Choices<QString> choicesOrNone(const QString &none, const QStringList &values)
{
    FormBindings::Choices<QString> choices { { none, {} } };
    for (const QString &value : values)
        choices.append({ value, value });
    return choices;
}

}

ConnectionForm::ConnectionForm(ConnectionDraft draft) : m_draft(std::move(draft))
{
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, Metric::gap, 0, Metric::gap);
    layout->setSpacing(Metric::sectionGap);
    addURLRow();
    addIdentity();
    addFile();
    addServer();
    addSecurity();
    addAdvanced();
    layout->addStretch();

    connect(&m_bindings, &FormBindings::edited, this, &ConnectionForm::edited);
    connect(this, &ConnectionForm::edited, this, &ConnectionForm::refresh);
    connect(qApp, &QApplication::focusChanged, this, &ConnectionForm::noteFocusChange);
    refresh();
    if (!m_draft.isNew)
        launch(lookUpStoredSecrets());
}

// The focus leaves the fields while they are destroyed, which is after the draft is.
ConnectionForm::~ConnectionForm() { qApp->disconnect(this); }

// The rows, from the top

void ConnectionForm::addURLRow()
{
    auto *url = m_bindings.lineEdit("connectionURL", m_draft.connectionString,
                                    [this](const QString &text) { m_draft.setConnectionString(text); });
    url->setPlaceholderText("postgresql://user:password@host:5432/database");
    url->setAccessibleName("Connection URL");
    addRow(addSection([this] { return m_draft.useConnectionURL; }), "URL", { checked(DraftField::url, url) });
}

void ConnectionForm::addIdentity()
{
    QWidget *section = addSection({});
    FormBindings::Choices<DatabaseType> engines;
    for (const DatabaseType type : allCases<DatabaseType>())
        engines.append({ displayName(type), type });
    auto *engine
        = m_bindings.comboBox("engine", m_draft.dbType, engines, [this](DatabaseType type) { m_draft.setType(type); });
    for (const DatabaseType type : allCases<DatabaseType>())
        engine->setItemIcon(int(type), symbol(engineSymbolName(type), engineTint(type)));
    addRow(section, "Engine", { engine }, [this] { return !m_draft.useConnectionURL; });

    auto *name = m_bindings.lineEdit("name", m_draft.name);
    m_bindings.onRefresh([this, name] { name->setPlaceholderText(m_draft.defaultName()); });
    addRow(section, "Name", { name });

    using enum ConnectionEnvironment;
    addRow(section, "Environment",
           { m_bindings.comboBox("environment", m_draft.environment,
                                 { { "Production", production },
                                   { "Staging", staging },
                                   { "Development", development },
                                   { "Local", local },
                                   { "Custom", custom } }) });
}

void ConnectionForm::addFile()
{
    QWidget *section = addSection([this] { return !m_draft.useConnectionURL && m_draft.isSQLite(); });
    auto *open = makeButton("openFile", "Open…");
    connect(open, &QPushButton::clicked, this,
            [this] { choosePath(makeOpenDatabasePanel(this, m_draft.filePath), m_draft.filePath); });
    auto *create = makeButton("newFile", "New…");
    connect(create, &QPushButton::clicked, this,
            [this] { choosePath(makeNewDatabasePanel(this, m_draft.filePath), m_draft.filePath); });
    addRow(section, "File", { checked(DraftField::file, m_bindings.lineEdit("file", m_draft.filePath)), open, create });
    addRow(section, {}, { m_bindings.checkBox("encrypted", "Encrypted (SQLCipher)", m_draft.sqliteEncryptionEnabled) });
    const QWidgetList key = secretControls("encryptionKey", "Encryption key", m_draft.sqliteKey);
    checked(DraftField::sqliteKey, key.first());
    addRow(section, "Key", key, [this] { return m_draft.sqliteEncryptionEnabled; });
}

void ConnectionForm::addServer()
{
    QWidget *section = addSection([this] { return !m_draft.useConnectionURL && !m_draft.isSQLite(); });
    auto *host = checked(DraftField::host, m_bindings.lineEdit("host", m_draft.host));
    auto *port = checked(DraftField::port, withAccessibleName("Port", m_bindings.lineEdit("port", m_draft.port)));
    auto *user = m_bindings.lineEdit("user", m_draft.user);
    auto *database = checked(DraftField::database, m_bindings.lineEdit("database", m_draft.database));
    addRow(section, "Host", addressControls(host, port));
    addRow(section, "User", { user });
    addRow(section, "Password", secretControls("password", "Password", m_draft.password));
    addRow(section, "Database", { database });

    const auto isHostFree = [this] { return !m_draft.usesMongoURI() && m_draft.mongoHosts().isEmpty(); };
    m_bindings.enableWhen({ host }, isHostFree);
    m_bindings.enableWhen({ port }, [this, isHostFree] { return isHostFree() && !m_draft.usesSrv(); });
    m_bindings.enableWhen({ user, database }, [this] { return !m_draft.usesMongoURI(); });
}

void ConnectionForm::addSecurity()
{
    QWidget *section = addSection([this] { return !m_draft.useConnectionURL && !m_draft.isSQLite(); });
    using enum SSLMode;
    m_bindings.onRefresh([this] { m_shownSSLMode = m_draft.sslMode(); });
    auto *sslMode = m_bindings.comboBox("sslMode", m_shownSSLMode,
                                        { { "Disable", disable },
                                          { "Prefer", prefer },
                                          { "Require", require },
                                          { "Verify CA", verifyCa },
                                          { "Verify full", verifyFull } },
                                        [this](SSLMode mode) { m_draft.chosenSSLMode = mode; });
    addRow(section, "SSL mode", { checked(DraftField::sslMode, sslMode) }, [this] { return !m_draft.isMongo(); });
    auto *tls = m_bindings.checkBox("tls", "Encrypt with TLS", m_draft.mongoTLS);
    m_bindings.enableWhen({ tls }, [this] { return !m_draft.usesMongoURI(); });
    addRow(section, {}, { tls }, [this] { return m_draft.isMongo(); });

    auto *tunnel = m_bindings.checkBox("sshTunnel", "Connect through an SSH tunnel", m_draft.sshEnabled);
    addRow(section, {}, { checked(DraftField::sshTunnel, tunnel) });
    connect(tunnel, &QCheckBox::clicked, this, [this, section] { emit unfolded(section); });
    addTunnel(addGroup(section, [this] { return m_draft.sshEnabled; }));
}

void ConnectionForm::addTunnel(QWidget *group)
{
    QStringList aliases;
    for (const SSHConfigEntry &entry : SSHConfigResolver::parseConfigFile())
        aliases.append(entry.host);
    if (!aliases.isEmpty()) {
        auto *alias = m_bindings.comboBox("sshAlias", m_sshAlias, choicesOrNone("None", aliases),
                                          [this](const QString &chosen) {
                                              m_sshAlias = chosen;
                                              launch(resolveSSHAlias());
                                          });
        // A long alias must not widen the form.
        alias->setMinimumWidth(1);
        addRow(group, "SSH alias", { checked(DraftField::sshAlias, alias) });
    }
    auto *port = withAccessibleName("SSH port", m_bindings.lineEdit("sshPort", m_draft.sshPort));
    addRow(group, "SSH host",
           addressControls(checked(DraftField::sshHost, m_bindings.lineEdit("sshHost", m_draft.sshHost)),
                           checked(DraftField::sshPort, port)));
    addRow(group, "SSH user", { checked(DraftField::sshUser, m_bindings.lineEdit("sshUser", m_draft.sshUser)) });

    using enum SSHAuthMethod;
    addRow(group, "Authentication",
           { m_bindings.comboBox("sshAuthentication", m_draft.sshAuthMethod,
                                 { { "Password", password }, { "Key file", keyFile }, { "SSH agent", agent } }) });
    addRow(group, "SSH password", secretControls("sshPassword", "SSH password", m_draft.sshPassword),
           [this] { return m_draft.sshAuthMethod == password; });

    QWidget *key = addGroup(group, [this] { return m_draft.sshAuthMethod == keyFile; });
    auto *choose = makeButton("chooseKeyFile", "Choose…");
    connect(choose, &QPushButton::clicked, this,
            [this] { choosePath(makeKeyFilePanel(this, m_draft.sshKeyPath), m_draft.sshKeyPath); });
    addRow(key, "Key file",
           { checked(DraftField::sshKeyPath, m_bindings.lineEdit("sshKeyFile", m_draft.sshKeyPath)), choose });
    addRow(key, "Passphrase", secretControls("sshPassphrase", "Passphrase", m_draft.sshPassphrase));
}

void ConnectionForm::addAdvanced()
{
    QWidget *section = addSection(
        [this] { return !m_draft.useConnectionURL && (!m_draft.isSQLite() || m_draft.sqliteEncryptionEnabled); });
    auto *disclosure = new DisclosureButton("Advanced");
    disclosure->setObjectName("advanced");
    m_bindings.onRefresh([this, disclosure] { disclosure->setUnfolded(m_draft.showAdvanced); });
    connect(disclosure, &QPushButton::clicked, this, [this, section] {
        m_draft.showAdvanced = !m_draft.showAdvanced;
        refresh();
        emit unfolded(section);
    });
    section->layout()->addWidget(disclosure);
    section->layout()->setAlignment(disclosure, Qt::AlignLeft);

    QWidget *group = addGroup(section, [this] { return m_draft.showAdvanced; });
    addMongoOptions(addGroup(group, [this] { return m_draft.isMongo(); }));
    addRow(group, "Docker container",
           { withPlaceholder("Optional", m_bindings.lineEdit("dockerContainer", m_draft.dockerContainer)) },
           [this] { return !m_draft.isSQLite(); });
    addRow(
        group, "Owner check",
        { m_bindings.checkBox("ownerCheck", "Ask for my login password before connecting", m_draft.requiresTouchID) });
}

void ConnectionForm::addMongoOptions(QWidget *group)
{
    QWidget *options = addGroup(group, {});
    m_bindings.enableWhen({ options }, [this] { return !m_draft.usesMongoURI(); });
    const auto addPicker = [&](const char *name, const QString &title, QString &value, const QStringList &values) {
        addRow(options, title, { m_bindings.comboBox(name, value, choicesOrNone("Default", values)) });
    };
    auto *hosts = m_bindings.lineEdit("mongoHosts", m_draft.mongoHostsCSV,
                                      [this](const QString &text) { m_draft.setMongoHosts(text); });
    hosts->setPlaceholderText("host1:27017, host2:27017");
    addRow(options, "Hosts", { checked(DraftField::mongoHosts, hosts) });
    addRow(options, {}, { m_bindings.checkBox("mongoSRV", "Look the hosts up in DNS (SRV)", m_draft.mongoUseSrv) });
    addRow(options, "Auth source",
           { withPlaceholder("Default", m_bindings.lineEdit("mongoAuthSource", m_draft.mongoAuthSource)) });
    addPicker("mongoAuthMechanism", "Auth mechanism", m_draft.mongoAuthMechanism,
              { "SCRAM-SHA-256", "SCRAM-SHA-1", "MONGODB-X509", "PLAIN" });
    addRow(options, "Replica set",
           { withPlaceholder("Optional", m_bindings.lineEdit("mongoReplicaSet", m_draft.mongoReplicaSet)) });
    addPicker("mongoReadPreference", "Read preference", m_draft.mongoReadPreference,
              { "primary", "primaryPreferred", "secondary", "secondaryPreferred", "nearest" });
    addPicker("mongoWriteConcern", "Write concern", m_draft.mongoWriteConcern, { "majority", "1", "2", "3" });

    auto *uri = m_bindings.lineEdit("mongoURI", m_draft.mongoOverrideURI,
                                    [this](const QString &text) { m_draft.setMongoOverrideURI(text); });
    uri->setPlaceholderText("Overrides the fields above");
    addRow(group, "Connection URI", { checked(DraftField::mongoURI, uri) });
}

// What the rows are made of

QWidget *ConnectionForm::addSection(Condition isShown) { return addGroup(this, std::move(isShown)); }

QWidget *ConnectionForm::addGroup(QWidget *parent, Condition isShown)
{
    auto *group = new QWidget;
    auto *layout = new QVBoxLayout(group);
    layout->setContentsMargins({});
    layout->setSpacing(Metric::gap);
    parent->layout()->addWidget(group);
    if (isShown)
        m_bindings.showWhen(group, std::move(isShown));
    return group;
}

void ConnectionForm::addRow(QWidget *group, const QString &title, const QWidgetList &controls, Condition isShown)
{
    auto *row = new FormRow(title, controls);
    group->layout()->addWidget(row);
    if (isShown)
        m_bindings.showWhen(row, std::move(isShown));
}

QWidgetList ConnectionForm::secretControls(const char *name, const QString &accessibleName, DraftSecret &secret)
{
    auto *field = withAccessibleName(accessibleName, m_bindings.lineEdit(name, secret.text));
    field->setEchoMode(QLineEdit::Password);
    auto *remove = makeButton(QByteArray(name) + "Remove", "Remove");
    connect(remove, &QPushButton::clicked, this, [this, field, &secret] {
        secret = {};
        field->setFocus();
        emit edited();
    });
    m_bindings.onRefresh([field, remove, &secret] {
        field->setPlaceholderText(secret.isSaved() ? "Saved" : "");
        remove->setVisible(secret.isSaved());
    });
    return { field, remove };
}

// Following the draft

void ConnectionForm::setUseConnectionURL(bool useConnectionURL)
{
    m_draft.useConnectionURL = useConnectionURL;
    refresh();
    if (useConnectionURL)
        m_checkedControls[DraftField::url]->setFocus();
}

QWidget *ConnectionForm::revealProblems()
{
    const FieldMessages problems = problemsOf(m_draft);
    if (problems.isEmpty())
        return nullptr;
    for (const DraftField field : problems.keys())
        m_visitedFields.insert(field);
    m_draft.useConnectionURL = problems.contains(DraftField::url);
    m_draft.showAdvanced |= problems.lastKey() >= DraftField::mongoHosts;
    refresh();
    QWidget *control = m_checkedControls[problems.firstKey()];
    control->setFocus(Qt::TabFocusReason);
    return control;
}

void ConnectionForm::refresh()
{
    m_bindings.refresh();
    showMessages();
    emit refreshed();
}

void ConnectionForm::showMessages()
{
    FieldMessages problems = problemsOf(m_draft);
    problems.removeIf([this](FieldMessages::iterator problem) { return !m_visitedFields.contains(problem.key()); });
    problems[DraftField::sshAlias] = m_sshAliasProblem;
    const FieldMessages notes = notesOn(m_draft);

    // A host and its port share a row.
    QHash<FormRow *, std::pair<QStringList, QString>> rows;
    for (const auto &[field, control] : m_checkedControls.asKeyValueRange()) {
        const QString problem = problems.value(field);
        control->setProperty("invalid", !problem.isEmpty());
        control->setAccessibleDescription(problem);
        control->update();
        auto &[rowProblems, rowNote] = rows[static_cast<FormRow *>(control->parentWidget())];
        if (!problem.isEmpty())
            rowProblems.append(problem);
        rowNote += notes.value(field);
    }
    for (const auto &[row, messages] : rows.asKeyValueRange())
        row->setMessage(messages.first.join('\n'), messages.second);
}

void ConnectionForm::noteFocusChange(QWidget *left, QWidget *entered)
{
    if (!isAncestorOf(left) || !isAncestorOf(entered) || !left->isVisible())
        return;
    for (const DraftField field : m_checkedControls.keys(left))
        m_visitedFields.insert(field);
    showMessages();
    emit refreshed();
}

void ConnectionForm::choosePath(QFileDialog *panel, QString &path)
{
    const bool isNewFile = panel->acceptMode() == QFileDialog::AcceptSave;
    connect(panel, &QFileDialog::fileSelected, this, [this, isNewFile, &path](const QString &chosen) {
        path = isNewFile ? newDatabasePath(chosen) : chosen;
        emit edited();
    });
    panel->open();
}

QCoro::Task<> ConnectionForm::lookUpStoredSecrets()
{
    if (const auto account = ConnectionSecrets::passwordAccount(m_draft.original)) {
        const bool isStored = co_await awaitFor(this, keychainContains(*account));
        m_draft.password.isStored = m_draft.sqliteKey.isStored = isStored;
    }
    if (const auto account = ConnectionSecrets::sshAccount(m_draft.original)) {
        const bool isStored = co_await awaitFor(this, keychainContains(*account));
        m_draft.sshPassword.isStored = m_draft.sshPassphrase.isStored = isStored;
    }
    refresh();
}

QCoro::Task<> ConnectionForm::resolveSSHAlias()
{
    const auto stop = m_sshAliasRequest.begin();
    m_sshAliasProblem.clear();
    if (m_sshAlias.isEmpty())
        co_return;
    const auto settings = co_await awaitFor(this, SSHConfigResolver::resolve(m_sshAlias));
    // While the form is disabled its draft is being saved.
    if (stop.stop_requested() || !isEnabled())
        co_return;
    if (settings)
        m_draft.takeSSHSettings(*settings);
    else
        m_sshAliasProblem = QString("ssh knows no settings for %1.").arg(m_sshAlias);
    if (settings && (settings->proxyJump || settings->proxyCommand))
        m_sshAliasProblem
            = QString("ssh goes to %1 through another host. Brindle goes there directly.").arg(m_sshAlias);
    emit edited();
}
