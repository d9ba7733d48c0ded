#pragma once

#include "ui/overlays/Sheet.h"

#include <QCoroTask>
#include <QFuture>

class Label;
class QLineEdit;

/// Asks for the password of the user's account, and is accepted only when it is the right one.
class OwnerCheckSheet final : public Sheet {
    Q_OBJECT
public:
    /// An OwnerPrompt: opens over whatever is in front. For `rulesFolder` see checkAccountPassword.
    static QFuture<bool> ask(const QString &reason, const QString &rulesFolder = {}, const Asker &asker = {});

private:
    OwnerCheckSheet(const QString &reason, const QString &rulesFolder, const Asker &asker, QWidget *window);
    QCoro::Task<> check(QString rulesFolder);

    QLineEdit *m_password;
    Label *m_problem;
    QPushButton *m_confirm;
};
