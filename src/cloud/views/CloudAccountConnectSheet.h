#pragma once

#include "cloud/CloudAccount.h"
#include "cloud/CloudProject.h"
#include "platform/waiting/LatestRequest.h"
#include "ui/overlays/Sheet.h"

#include <QCoroTask>
#include <functional>

class Label;
class QCheckBox;
class QLineEdit;

struct CloudProjectLogin {
    /// As it was typed.
    QString password;
    bool rememberInKeychain = false;
    /// Trimmed, and empty for none.
    QString displayName;
};

/// Asks for the database password of a cloud project. It closes after a connect that succeeded; closing it earlier
/// stops what is under way.
class CloudAccountConnectSheet final : public Sheet {
public:
    /// The sheet shows what they throw.
    struct Handlers {
        std::function<QCoro::Task<>(QString password, std::stop_token)> onTest;
        std::function<QCoro::Task<>(CloudProjectLogin, std::stop_token)> onConnect;
    };

    CloudAccountConnectSheet(const CloudProject &project, CloudProvider provider, Handlers handlers, QWidget *window);

    void done(int result) override;

private:
    enum class Step { test, connect };

    void addPasswordField(const CloudProject &project, CloudProvider provider);
    void addDetails(const CloudProject &project);
    void addFooter();

    QCoro::Task<> test();
    QCoro::Task<> connectToProject();
    /// Shows the step until the work ends, and then its failure. True when it succeeded and was not stopped.
    QCoro::Task<bool> perform(Step step, QCoro::Task<> work, std::stop_token stop);
    void showFailure(const QString &text);
    void updateButtons();

    Handlers m_handlers;
    QLineEdit *m_displayName;
    QLineEdit *m_password;
    QCheckBox *m_remember;
    Label *m_failure;
    Label *m_status;
    QPushButton *m_test = nullptr;
    QPushButton *m_connect = nullptr;
    bool m_isBusy = false;
    LatestRequest m_operation;
};
