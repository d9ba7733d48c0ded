#pragma once

#include <QCoroTask>
#include <QFuture>
#include <QString>
#include <functional>

/// Whether the person at the keyboard owns the account. A success counts for 10 s. Without a prompt the answer is no.
/// For the main thread.
QCoro::Task<bool> authenticateDeviceOwner(QString reason);

/// Asks the user, and says whether they proved to be the owner. The views hand it in; an earlier success is forgotten.
using OwnerPrompt = std::function<QFuture<bool>(const QString &reason)>;
void setOwnerPrompt(OwnerPrompt prompt);

enum class PasswordVerdict { right, wrong, cannotBeChecked };

/// Has PAM check the password of the account under which the program runs, by the rules for the service "brindle" in
/// `rulesFolder`; by the system's rules when that is empty.
QFuture<PasswordVerdict> checkAccountPassword(QString password, QString rulesFolder = {});
