#pragma once

#include "cli/Address.h"
#include "cli/reader/Value.h"

/// The object of a configuration that holds `url`, `host`, `user` and their like. All of it throws CannotTell.
class AddressKeys {
public:
    /// `name` and `file` are for messages.
    AddressKeys(reader::Value object, const QString &name, QString file);

    /// Of the first of these keys that has one; empty without any.
    QString text(const QStringList &keys) const;
    AddressKeys object(const QString &key) const { return { m_object[key], key, m_file }; }

    /// `engineWord` counts where no URL names the engine. The parts of a URL win over the other keys.
    Address address(const QString &engineWord) const;
    /// The same with Django's keys.
    Address djangoAddress() const;

private:
    struct Names {
        QStringList host, port, user, password, database, file;
    };

    Address completed(Address address, const Names &names) const;
    /// For keys which say that the address stands somewhere else.
    void refuse(const QStringList &keys) const;
    QString mySQLSocket(const QString &host) const;
    std::optional<SSLMode> sslMode() const;
    /// Blames a variable that one of the keys lacks, if there is one.
    [[noreturn]] void throwMissing(const QStringList &keys, const QString &what) const;
    QString unsetVariable(const QStringList &keys) const;

    reader::Value m_object;
    QString m_file;
};
