#pragma once

#include "drift/views/DriftViewState.h"
#include "ui/overlays/Questions.h"

#include <QCoroTask>
#include <QWidget>

class DriftChecker;
class DriftContentView;
class FixRunner;
struct Fix;

/// Follows the checks of one connection's project, and runs its fix commands after asking.
class DriftViewController final : public QWidget {
    Q_OBJECT
public:
    DriftViewController(const DriftChecker &checker, FixRunner &fixes, const QUuid &connectionID);

private:
    void catchUp();
    void showResult(DriftResult result, const QString &projectRoot);
    void showFailure(const QString &message, const QString &projectRoot);
    void rememberProjectRoot(const QString &path);
    QString currentProjectRoot() const;
    /// Null when it is another connection's, or had ended before the result on show was made.
    const Fix *currentFix() const;
    void render();

    /// Without a table: the whole project.
    QCoro::Task<> fix(std::optional<QString> tableName);

    const DriftChecker &m_checker;
    FixRunner &m_fixes;
    const QUuid m_connectionID;
    const QByteArray m_projectRootKey;
    DriftViewState m_state;
    DriftContentView *m_content;
};

/// Before the program ends: none while no fix runs.
QList<Question> quitQuestionsDuringFix(const FixRunner *fixes);
