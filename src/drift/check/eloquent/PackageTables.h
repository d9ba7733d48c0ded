#pragma once

#include <QHash>
#include <QSet>
#include <stop_token>

namespace eloquent {

/// The tables of migrations that `artisan migrate` may run beside those that were read. Each with its package, or its
/// folder in the project.
struct OthersTables {
    QHash<QString, QString> created, altered;
    /// The owners of those whose names are computed.
    QSet<QString> unnamed;
};

OthersTables tablesOfOthers(const QString &projectRoot, const QStringList &read, const std::stop_token &stop);

}
