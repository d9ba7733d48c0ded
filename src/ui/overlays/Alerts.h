#pragma once

#include "platform/Asker.h"
#include "platform/waiting/StillSo.h"

#include <QFuture>

class QFileDialog;
class QWidget;
class Sheet;

/// Opens the sheet and gives its result code once it has closed; 0 when it goes with its window, or is no longer so.
QFuture<int> openAndAwait(Sheet *sheet, StillSo isStillSo);
QFuture<int> openAndAwait(QFileDialog *panel);

/// A message with "OK", over the window of `view`.
void showAlert(QWidget *view, const QString &title, const QString &explanation, StillSo isStillSo = alwaysSo);
/// The same, still to be opened, for one that has further buttons.
Sheet *makeAlert(QWidget *view, const QString &title, const QString &explanation, StillSo isStillSo);
/// For a message that nothing the user has just done need have caused: it disturbs nobody who types.
void showUnaskedAlert(QWidget *view, const QString &title, const QString &explanation);

/// Asks before something that cannot be undone. Escape says no, and Return does not say yes.
QFuture<bool> confirmDestructive(QWidget *view, const QString &title, const QString &explanation, const QString &action,
                                 StillSo isStillSo, const Asker &asker = {});

/// An UnlockPrompt.
QFuture<bool> askToUnlockKeyRing(const Asker &asker);

/// Where a sheet belongs that no view has asked for: the window in use, else any other. Null without any.
QWidget *frontWindow();
