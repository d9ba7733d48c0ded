#pragma once

#include "platform/json/Json.h"

#include <functional>

/// A file of the program's own. One that cannot be understood counts as missing, and is not overwritten.
class JsonFile {
public:
    /// `logComponent` signs the log line about an unreadable file.
    JsonFile(QString path, const char *logComponent);

    const QString &path() const { return m_path; }

    /// Nothing when the file is missing, or when it or `read`, which may throw, makes no sense of it.
    template <typename T> std::optional<T> load(const std::function<T(const Json &)> &read)
    {
        std::optional<T> record;
        readWith([&](const Json &json) { record = read(json); });
        return record;
    }
    template <typename T> std::optional<T> load()
    {
        return load<T>([](const Json &json) { return json.get<T>(); });
    }

    /// A file that `load` could not understand is first moved aside. Throws FileError.
    void save(const Json &json, int indent = -1);
    /// The first half of `save`, for whoever writes the file in another way.
    void keepAsideIfUnreadable();
    /// Since the last `load`, until it has been moved aside.
    bool isUnreadable() const { return m_isUnreadable; }
    /// The name of a file whose records are missing from what was loaded: this one, or one that was moved aside.
    std::optional<QString> unreadableFileName() const;

private:
    void readWith(const std::function<void(const Json &)> &read);

    QString m_path;
    const char *m_logComponent;
    bool m_isUnreadable = false;
};
