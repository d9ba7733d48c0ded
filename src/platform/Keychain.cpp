#include "platform/Keychain.h"

#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/waiting/SerialQueue.h"

#undef signals // a field's name in GLib
#include <cstdlib>
#include <libsecret/secret.h>

using namespace std::chrono_literals;

namespace {

constexpr const char *serviceName = "corvid.Brindle";

const SecretSchema schema { serviceName,
                            SECRET_SCHEMA_DONT_MATCH_NAME,
                            { { "service", SECRET_SCHEMA_ATTRIBUTE_STRING },
                              { "account", SECRET_SCHEMA_ATTRIBUTE_STRING } } };

UnlockPrompt unlockPrompt;

struct ServiceFailure {
    int status;
    QString reason;
};

/// One visit to the Secret Service. libsecret's shared one would not survive a restart of the service.
class Visit {
public:
    explicit Visit(const std::optional<QString> &account)
    {
        m_service = secret_service_open_sync(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_NONE, nullptr, &m_error);
        check();
        m_attributes = secret_attributes_build(&schema, "service", serviceName, nullptr);
        if (account)
            g_hash_table_insert(m_attributes, g_strdup("account"), g_strdup(account->toUtf8()));
    }
    Visit(const Visit &) = delete;

    ~Visit()
    {
        g_list_free_full(m_items, g_object_unref);
        g_hash_table_unref(m_attributes);
        g_object_unref(m_service);
    }

    std::optional<QString> read()
    {
        g_autoptr(SecretValue) value = secret_service_lookup_sync(m_service, &schema, m_attributes, nullptr, &m_error);
        check();
        gsize size = 0;
        const char *bytes = value ? secret_value_get(value, &size) : nullptr;
        if (!bytes || !QByteArrayView(bytes, qsizetype(size)).isValidUtf8())
            return std::nullopt;
        return QString::fromUtf8(bytes, qsizetype(size));
    }

    void save(const QString &label, const QByteArray &secret)
    {
        g_autoptr(SecretValue) value = secret_value_new(secret.constData(), secret.size(), "text/plain");
        const bool isSaved = secret_service_store_sync(m_service, &schema, m_attributes, SECRET_COLLECTION_DEFAULT,
                                                       label.toUtf8(), value, nullptr, &m_error);
        check();
        if (!isSaved)
            throw locked();
    }

    bool findsAny() { return search(SECRET_SEARCH_NONE); }

    /// Also while there is none yet: the first secret makes the desktop ask for a new password.
    bool isKeyRingLocked()
    {
        g_autoptr(SecretCollection) keyRing = secret_collection_for_alias_sync(
            m_service, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, &m_error);
        check();
        return !keyRing || secret_collection_get_locked(keyRing);
    }

    void removeWhereAccountBegins(const QString &prefix)
    {
        // A locked key ring hides the names of the accounts, so they are read by a second search, after the unlocking.
        search(SecretSearchFlags(SECRET_SEARCH_ALL | SECRET_SEARCH_UNLOCK));
        for (GList *entry = search(SECRET_SEARCH_ALL); entry; entry = entry->next) {
            auto *item = static_cast<SecretItem *>(entry->data);
            if (secret_item_get_locked(item))
                throw locked();
            g_autoptr(GHashTable) attributes = secret_item_get_attributes(item);
            if (QString(static_cast<const char *>(g_hash_table_lookup(attributes, "account"))).startsWith(prefix))
                secret_item_delete_sync(item, nullptr, &m_error);
            check();
        }
    }

private:
    static ServiceFailure locked() { return { SECRET_ERROR_IS_LOCKED, "The key ring is locked" }; }

    GList *search(SecretSearchFlags flags)
    {
        g_list_free_full(m_items, g_object_unref);
        m_items = secret_service_search_sync(m_service, &schema, m_attributes, flags, nullptr, &m_error);
        check();
        return m_items;
    }

    void check()
    {
        g_autoptr(GError) error = std::exchange(m_error, nullptr);
        if (g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN))
            throw ServiceFailure { error->code, "This desktop has no key ring" };
        if (error) {
            g_dbus_error_strip_remote_error(error);
            throw ServiceFailure { error->code, error->message };
        }
    }

    GError *m_error = nullptr;
    SecretService *m_service = nullptr;
    GHashTable *m_attributes = nullptr;
    GList *m_items = nullptr;
};

SerialQueue &keychainThread()
{
    static SerialQueue &thread = []() -> SerialQueue & {
        // An unlock prompt that nobody answers must not keep the program from ending. Cancelling the prompt would make
        // gnome-keyring crash, and libsecret wait for it for ever.
        std::at_quick_exit([] { keychainThread().finish(1s); });
        return *new SerialQueue("brindle.keychain");
    }();
    return thread;
}

template <typename Work, typename OnFailure>
auto visitKeyRing(std::optional<QString> account, Work work, OnFailure onFailure)
{
    return keychainThread().run([=] {
        try {
            Visit visit(account);
            return work(visit);
        } catch (const ServiceFailure &failure) {
            return onFailure(failure);
        } catch (const Error &missingLibrary) {
            return onFailure({ G_IO_ERROR_NOT_SUPPORTED, missingLibrary.message() });
        }
    });
}

}

KeychainError KeychainError::saveFailed(int status, const QString &reason)
{
    return KeychainError(
        QString("Could not save in the key ring: %2 (status %1)").arg(QString::number(status), reason));
}

KeychainError KeychainError::deleteFailed(const QString &reason)
{
    return KeychainError("Could not delete from the key ring: " + reason);
}

KeychainError KeychainError::noAnswer()
{
    return KeychainError("The key ring does not answer. Unlock or restart it, and connect again.");
}

QFuture<bool> hasKeyRing()
{
    const auto answers = [](Visit &visit) {
        visit.findsAny();
        return true;
    };
    return visitKeyRing(std::nullopt, answers, [](const ServiceFailure &) { return false; });
}

QCoro::Task<bool> mayUseKeyRing(Asker asker)
{
    if (!asker)
        co_return true;
    const bool isLocked = co_await asTask(
        visitKeyRing(std::nullopt, std::mem_fn(&Visit::isKeyRingLocked), [](const ServiceFailure &) { return false; }));
    co_return !isLocked || (unlockPrompt && co_await asTask(unlockPrompt(asker)));
}

void setUnlockPrompt(UnlockPrompt prompt) { unlockPrompt = std::move(prompt); }

QFuture<std::optional<QString>> keychainRead(QString account)
{
    return visitKeyRing(account, std::mem_fn(&Visit::read),
                        [](const ServiceFailure &) { return std::optional<QString>(); });
}

QFuture<bool> keychainContains(QString account)
{
    return visitKeyRing(account, std::mem_fn(&Visit::findsAny), [](const ServiceFailure &) { return false; });
}

QFuture<void> keychainSave(QString value, QString account)
{
    return visitKeyRing(
        account, [=](Visit &visit) { visit.save("Brindle: " + account, value.toUtf8()); },
        [](const ServiceFailure &failure) { throw KeychainError::saveFailed(failure.status, failure.reason); });
}

QFuture<void> keychainDelete(QString account)
{
    return visitKeyRing(
        account, [](Visit &visit) { visit.removeWhereAccountBegins({}); },
        [account](const ServiceFailure &failure) {
            logError("Keychain", "Could not delete " + account + ": " + failure.reason);
        });
}

QFuture<void> keychainDeleteAll(QString prefix)
{
    return visitKeyRing(
        std::nullopt, [prefix](Visit &visit) { visit.removeWhereAccountBegins(prefix); },
        [](const ServiceFailure &failure) { throw KeychainError::deleteFailed(failure.reason); });
}
