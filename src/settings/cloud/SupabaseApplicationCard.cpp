#include "settings/cloud/SupabaseApplicationCard.h"

#include "cloud/SupabaseProvider.h"
#include "cloud/signin/LocalCallbackServer.h"
#include "model/UserSettings.h"
#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "settings/form/SettingField.h"
#include "settings/form/SettingsForm.h"
#include "ui/overlays/Alerts.h"

namespace {

constexpr int fieldWidth = 320;
constexpr auto placeholder = "Shown once, when you add the application";

/// An empty field means the default.
QWidget *makeTextField(const SettingKey<QString> &key)
{
    const auto write = [key](const QString &typed) {
        typed.trimmed().isEmpty() ? settings().remove(key) : settings().setValue(key, typed.trimmed());
    };
    auto *field = new SettingField([key] { return settings().value(key); }, write);
    field->setFixedWidth(fieldWidth);
    return field;
}

/// What the secret's field shows. Shared, because saving may outlast the field.
struct ClientSecret {
    QString text;
    QPointer<SettingField> field;
};

QCoro::Task<> load(std::shared_ptr<ClientSecret> secret)
{
    secret->text = (co_await awaitFor(secret->field, keychainRead(CloudSecrets::clientSecretAccount))).value_or("");
    if (secret->text.isEmpty() && co_await awaitFor(secret->field, keychainContains(CloudSecrets::clientSecretAccount)))
        secret->field->setPlaceholderText("Saved in the locked key ring");
    secret->field->refresh();
    secret->field->setEnabled(true);
}

QCoro::Task<> save(std::shared_ptr<ClientSecret> secret, QString typed)
{
    const QString before = std::exchange(secret->text, typed);
    try {
        co_await asTask(typed.isEmpty() ? keychainDeleteAll(CloudSecrets::clientSecretAccount)
                                        : keychainSave(typed, CloudSecrets::clientSecretAccount));
        if (secret->field)
            secret->field->setPlaceholderText(placeholder);
    } catch (const std::exception &error) {
        secret->text = before;
        if (secret->field)
            secret->field->refresh();
        showAlert(frontWindow(), "The client secret was not saved", errorMessage(error));
    }
}

QWidget *makeSecretField()
{
    const auto secret = std::make_shared<ClientSecret>();
    secret->field = new SettingField([secret] { return secret->text; },
                                     [secret](const QString &typed) { launch(save(secret, typed.trimmed())); });
    secret->field->setEchoMode(QLineEdit::Password);
    secret->field->setPlaceholderText(placeholder);
    secret->field->setFixedWidth(fieldWidth);
    secret->field->setEnabled(false);
    launch(load(secret));
    return secret->field;
}

}

QWidget *makeSupabaseApplicationCard()
{
    auto *card = new SettingsCard("Supabase application");
    card->addRow("Client identifier:", { makeTextField(UserSettings::supabaseClientID) });
    card->addRow("Client secret:", { makeSecretField() });
    card->addRow("API address:", { makeTextField(UserSettings::supabaseAPIAddress) });
    card->addRow(
        { makeNote("Brindle signs in as an OAuth application that you add in the settings of your Supabase "
                   "organization. Let it read Organizations, Projects and Database, and register these callback "
                   "addresses for it:") });
    const QStringList addresses = QUrl::toStringList(LocalCallbackServer::possibleURLs(SupabaseProvider::callbackPath));
    card->addDetail({ makeLiteral(addresses.join('\n')) });
    return card;
}
