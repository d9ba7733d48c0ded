#pragma once

#include "drift/views/DriftViewState.h"

#include <QCoroTask>
#include <QWidget>

class DriftChecker;
class DriftContentView;

/// Follows the checks of one connection's project, and runs its fix commands after asking.
class DriftViewController final : public QWidget {
    Q_OBJECT
public:
    DriftViewController(const DriftChecker &checker, const QUuid &connectionID);

protected:
    void showEvent(QShowEvent *event) override;

private:
    void catchUp();
    void showResult(DriftResult result, const QString &projectRoot);
    void showFailure(const QString &message, const QString &projectRoot);
    void rememberProjectRoot(const QString &path);
    QString currentProjectRoot() const;
    void render();

    /// Without a table: the whole project.
    QCoro::Task<> fix(std::optional<QString> tableName);
    void setFixState(const std::optional<QString> &tableName, const FixExecutionState &state);

    const DriftChecker &m_checker;
    const QUuid m_connectionID;
    const QByteArray m_projectRootKey;
    DriftViewState m_state;
    DriftContentView *m_content;
};
