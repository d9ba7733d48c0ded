#pragma once

#include <QCoroTask>
#include <QStringList>
#include <stop_token>

/// The names of the models that a server has, sorted and each once. Throws unless it answers with such a list.
QCoro::Task<QStringList> fetchOllamaModels(QString endpoint, std::stop_token stop);

/// The name under which a model is listed: one without a tag means ":latest". Nothing when it is not installed.
std::optional<QString> listedOllamaModel(const QStringList &installed, const QString &model);
