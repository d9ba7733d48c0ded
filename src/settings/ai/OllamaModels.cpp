#include "settings/ai/OllamaModels.h"

#include "net/HttpRequest.h"
#include "platform/json/Json.h"

QCoro::Task<QStringList> fetchOllamaModels(QString endpoint, std::stop_token stop)
{
    const HttpRequest request { .url = QUrl(endpoint + "/api/tags"), .timeout = std::chrono::seconds(5) };
    const HttpResponse response = co_await request.send(stop);
    if (response.status != 200)
        throw HttpError("The server answered with status " + QString::number(response.status));
    QStringList names;
    for (const Json &model : parseJson(response.body).at("models").get<Json::array_t>())
        names << model.at("name").get<QString>();
    names.sort();
    names.removeDuplicates();
    co_return names;
}

std::optional<QString> listedOllamaModel(const QStringList &installed, const QString &model)
{
    for (const QString &name : { model, QString(model + ":latest") }) {
        if (installed.contains(name))
            return name;
    }
    return std::nullopt;
}
