#include "ui/overlays/OwnerCheckSheet.h"

#include "platform/waiting/Await.h"
#include "platform/OwnerCheck.h"
#include "ui/Labels.h"
#include "ui/overlays/Alerts.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QPushButton>

using namespace DesignTokens;

QFuture<bool> OwnerCheckSheet::ask(const QString &reason, const QString &rulesFolder, const Asker &asker)
{
    return openAndAwait(new OwnerCheckSheet(reason, rulesFolder, asker, frontWindow()), alwaysSo).then([](int code) {
        return code == Accepted;
    });
}

OwnerCheckSheet::OwnerCheckSheet(const QString &reason, const QString &rulesFolder, const Asker &asker, QWidget *window)
    : Sheet("Confirm It Is You", window),
      m_password(new QLineEdit),
      m_problem(new Label({}, Font::caption(), Color::error))
{
    setAsker(asker);
    auto *explanation = new Label(reason + "\nEnter the password with which you log in to this computer.", Font::body(),
                                  Color::secondaryLabel);
    explanation->setWordWrap(true);
    m_password->setEchoMode(QLineEdit::Password);
    m_password->setPlaceholderText("Password");
    m_password->setAccessibleName("Password");
    m_problem->setWordWrap(true);
    content()->addWidget(explanation);
    content()->addWidget(m_password);
    content()->addWidget(m_problem);

    addRefusingButton();
    m_confirm = addDefaultButton("Confirm");
    connect(m_confirm, &QPushButton::clicked, this, [this, rulesFolder] { launch(check(rulesFolder)); });
    setFixedWidth(420);
    m_password->setFocus();
}

QCoro::Task<> OwnerCheckSheet::check(QString rulesFolder)
{
    m_confirm->setEnabled(false);
    m_problem->clear();
    switch (co_await awaitFor(this, checkAccountPassword(m_password->text(), rulesFolder))) {
    case PasswordVerdict::right: accept(); break;
    case PasswordVerdict::wrong:
        m_problem->setText("This password is not right.");
        m_password->selectAll();
        m_password->setFocus();
        m_confirm->setEnabled(true);
        break;
    case PasswordVerdict::cannotBeChecked:
        m_problem->setText("Passwords cannot be checked on this computer.");
        m_password->setEnabled(false);
        break;
    }
}
