#include "editor/DestructiveQuestion.h"

#include "engines/mongo/shell/MongoShellParser.h"
#include "model/UserSettings.h"
#include "model/sql/SQLEffects.h"
#include "platform/waiting/Await.h"
#include "ui/Labels.h"
#include "ui/overlays/Alerts.h"

/// Enough to know it by.
static QString quoted(const QString &text) { return "\n\n" + excerpt(text.trimmed(), 300, 6); }

static QCoro::Task<bool> confirmKeyword(QWidget *view, std::optional<QString> keyword, QString text,
                                        Connection connection, StillSo isStillSo)
{
    if (!keyword || !settings().value(UserSettings::confirmDestructiveQueries))
        co_return true;
    const QString explanation = QString("It contains %1 and runs on “%2”. What it removes may be gone for good.")
                                    .arg(*keyword, connection.name)
        + quoted(text);
    co_return co_await asTask(confirmDestructive(view, "Run a destructive query?", explanation, "Run", isStillSo));
}

QCoro::Task<bool> confirmIfDestructive(QWidget *view, QString sql, Connection connection, StillSo isStillSo)
{
    return confirmKeyword(view, destructiveKeyword(sql, connection.type), sql, connection, isStillSo);
}

QCoro::Task<bool> confirmIfDestructive(QWidget *view, MongoRequest request, QString text, Connection connection,
                                       StillSo isStillSo)
{
    return confirmKeyword(view, MongoShellParser::destructiveCommand(request), text, connection, isStillSo);
}

QCoro::Task<bool> confirmAnalysis(QWidget *view, QString statement, Connection connection, StillSo isStillSo)
{
    const QString explanation
        = QString("Explain Analyze measures the statement by running it on “%1”, and what it changes stays changed.")
              .arg(connection.name)
        + quoted(statement);
    co_return co_await asTask(
        confirmDestructive(view, "Run the statement to analyze it?", explanation, "Run", isStillSo));
}
