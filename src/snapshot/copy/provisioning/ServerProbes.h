#pragma once

#include <QCoroTask>
#include <QSet>
#include <QStringList>
#include <memory>
#include <stop_token>

class PostgreSQLEngine;

QCoro::Task<int> fetchPostgreSQLMajorVersion(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop = {});

/// Of the engine's database.
QCoro::Task<QSet<QString>> fetchInstalledExtensions(std::shared_ptr<PostgreSQLEngine> engine,
                                                    std::stop_token stop = {});

/// Those of `required` that the server could not install, sorted.
QCoro::Task<QStringList> fetchMissingExtensions(std::shared_ptr<PostgreSQLEngine> engine, QSet<QString> required,
                                                std::stop_token stop);
