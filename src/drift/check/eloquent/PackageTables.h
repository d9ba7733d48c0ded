#pragma once

#include <QHash>
#include <stop_token>

namespace eloquent {

/// The tables that packages make with migrations of their own, which `artisan migrate` runs too. Each with its package.
QHash<QString, QString> packageTables(const QString &projectRoot, const std::stop_token &stop);

}
