#pragma once

#include "platform/RawValue.h"

#include <QObject>
#include <QVariant>
#include <limits>
#include <mutex>

/// A setting: its key, and what holds while the key is absent. `T` is bool, int, double, an enumeration with raw
/// values, or what else a QVariant stores. An int below 1 or above `largest` counts as absent.
template <typename T> struct SettingKey {
    const char *name;
    T defaultValue {};
    int largest = std::numeric_limits<int>::max();
};

/// The user's settings. Any thread may read; the main thread writes.
class Settings final : public QObject {
    Q_OBJECT
public:
    Settings();

    /// What the user has set, if anything.
    template <typename T> std::optional<T> storedValue(const SettingKey<T> &key) const
    {
        QVariant stored = read(key.name);
        if constexpr (HasRawValues<T>) {
            return fromRawValue<T>(stored.toString());
        } else if constexpr (std::is_same_v<T, bool>) {
            // A QVariant would take "no" and "off" for true.
            const QString word = stored.toString().toLower();
            if (word == "true" || word == "1")
                return true;
            return word == "false" || word == "0" ? std::optional(false) : std::nullopt;
        } else if constexpr (std::is_same_v<T, int>) {
            const qint64 number = stored.toLongLong();
            return number >= 1 && number <= key.largest ? std::optional(int(number)) : std::nullopt;
        } else {
            if (!stored.convert(QMetaType::fromType<T>()))
                return std::nullopt;
            return stored.value<T>();
        }
    }

    template <typename T> T value(const SettingKey<T> &key) const
    {
        return storedValue(key).value_or(key.defaultValue);
    }

    template <typename T> void setValue(const SettingKey<T> &key, const std::type_identity_t<T> &value)
    {
        if constexpr (HasRawValues<T>)
            write(key.name, rawValue(value));
        else
            write(key.name, QVariant::fromValue(value));
    }

    template <typename T> void remove(const SettingKey<T> &key) { write(key.name, {}); }

    /// Calls `handler()` after each change of this setting, for as long as `owner` lives.
    template <typename T, typename Handler>
    void observe(const SettingKey<T> &key, const QObject *owner, Handler handler)
    {
        connect(this, &Settings::changed, owner, [wanted = QString(key.name), handler](const QString &name) {
            if (name == wanted)
                handler();
        });
    }

    /// Reads the file again.
    void reload();
    /// Wholly or in part. The next change moves the file aside.
    bool isFileUnreadable() const { return m_isFileUnreadable; }

signals:
    void changed(const QString &name);

private:
    QVariant read(const QString &name) const;
    void write(const QString &name, const QVariant &value);

    mutable std::mutex m_mutex;
    QVariantHash m_values;
    bool m_isFileUnreadable = false;
};

Settings &settings();
