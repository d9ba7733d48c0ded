#pragma once

#include "platform/Asker.h"

#include <QCoroTask>
#include <QFuture>
#include <functional>

/// Whether the person at the keyboard owns the account. A success counts for 10 s, but only for what that person does.
/// Without a prompt the answer is no. For the main thread.
QCoro::Task<bool> authenticateDeviceOwner(QString reason, Asker asker = {});

/// Asks the user, and says whether they proved to be the owner. The views hand it in; an earlier success is forgotten.
using OwnerPrompt = std::function<QFuture<bool>(const QString &reason, const Asker &asker)>;
void setOwnerPrompt(OwnerPrompt prompt);

enum class PasswordVerdict { right, wrong, cannotBeChecked };

/// Has PAM check the password of the account under which the program runs, by the rules for the service "brindle" in
/// `rulesFolder`; by the system's rules when that is empty.
QFuture<PasswordVerdict> checkAccountPassword(QString password, QString rulesFolder = {});
