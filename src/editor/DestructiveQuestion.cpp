#include "editor/DestructiveQuestion.h"

#include "engines/mongo/shell/MongoShellParser.h"
#include "model/UserSettings.h"
#include "model/sql/SQLEffects.h"
#include "platform/waiting/Await.h"
#include "ui/overlays/Alerts.h"

static QCoro::Task<bool> confirmKeyword(QWidget *view, std::optional<QString> keyword, Connection connection)
{
    if (!keyword || !settings().value(UserSettings::confirmDestructiveQueries))
        co_return true;
    const QString explanation = QString("It contains %1 and runs on “%2”. What it removes may be gone for good.")
                                    .arg(*keyword, connection.name);
    co_return co_await asTask(confirmDestructive(view, "Run a destructive query?", explanation, "Run"));
}

QCoro::Task<bool> confirmIfDestructive(QWidget *view, QString sql, Connection connection)
{
    return confirmKeyword(view, destructiveKeyword(sql, connection.type), connection);
}

QCoro::Task<bool> confirmIfDestructive(QWidget *view, MongoRequest request, Connection connection)
{
    return confirmKeyword(view, MongoShellParser::destructiveCommand(request), connection);
}

QCoro::Task<bool> confirmAnalysis(QWidget *view, QString, Connection connection)
{
    const QString explanation
        = QString("Explain Analyze measures the statement by running it on “%1”, and what it changes stays changed.")
              .arg(connection.name);
    co_return co_await asTask(confirmDestructive(view, "Run the statement to analyze it?", explanation, "Run"));
}
