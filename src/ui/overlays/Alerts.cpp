#include "ui/overlays/Alerts.h"

#include "platform/waiting/Cause.h"
#include "ui/Labels.h"
#include "ui/overlays/Sheet.h"

#include <QApplication>
#include <QFileDialog>
#include <QPushButton>

template <typename Answer> static QFuture<Answer> answerOf(QDialog *sheet, StillSo isStillSo)
{
    const auto promise = std::make_shared<QPromise<Answer>>();
    const auto settle = [promise, isStillSo, cause = Cause::current()](int code) {
        const bool isAnswer = code != QDialog::Rejected && isStillSo();
        if (isAnswer)
            cause.renew();
        if (promise->addResult(Answer(isAnswer ? code : QDialog::Rejected)))
            promise->finish();
    };
    promise->start();
    QObject::connect(sheet, &QDialog::finished, settle);
    QObject::connect(sheet, &QObject::destroyed, [settle] { settle(QDialog::Rejected); });
    sheet->open();
    return promise->future();
}

QFuture<int> openAndAwait(Sheet *sheet, StillSo isStillSo)
{
    sheet->goUnless(isStillSo);
    return answerOf<int>(sheet, isStillSo);
}

QFuture<int> openAndAwait(QFileDialog *panel) { return answerOf<int>(panel, alwaysSo); }

static constexpr auto warningSymbol = "exclamationmark.triangle.fill";

static QWidget *windowOf(QWidget *view) { return view ? view->window() : nullptr; }

/// Nobody would act on an answer for a view that is gone.
static StillSo whileAlive(QWidget *view, StillSo isStillSo)
{
    return [isOfNone = !view, alive = QPointer(view), isStillSo] { return (isOfNone || alive) && isStillSo(); };
}

Sheet *makeAlert(QWidget *view, const QString &title, const QString &explanation, StillSo isStillSo)
{
    Sheet *sheet = Sheet::notice(warningSymbol, title, errorExcerpt(explanation), windowOf(view));
    sheet->goUnless(whileAlive(view, isStillSo));
    return sheet;
}

void showAlert(QWidget *view, const QString &title, const QString &explanation, StillSo isStillSo)
{
    makeAlert(view, title, explanation, isStillSo)->open();
}

void showUnaskedAlert(QWidget *view, const QString &title, const QString &explanation)
{
    Sheet *sheet = Sheet::notice(warningSymbol, title, errorExcerpt(explanation), windowOf(view));
    sheet->waitInBar();
}

QFuture<bool> confirmDestructive(QWidget *view, const QString &title, const QString &explanation, const QString &action,
                                 StillSo isStillSo, const Asker &asker)
{
    Sheet *sheet = Sheet::alert(warningSymbol, title, explanation, view);
    sheet->setAsker(asker);
    QPushButton *cancel = sheet->addRefusingButton();
    cancel->setDefault(true); // so that the button that Return presses is marked
    cancel->setFocus();
    QPushButton *confirm = sheet->addButton(action);
    confirm->setProperty("danger", true);
    QObject::connect(confirm, &QPushButton::clicked, sheet, &QDialog::accept);
    isStillSo = whileAlive(view, isStillSo);
    sheet->goUnless(isStillSo);
    return answerOf<bool>(sheet, isStillSo);
}

QFuture<bool> askToUnlockKeyRing(const Asker &asker)
{
    Sheet *sheet
        = Sheet::alert("lock", "Unlock the key ring?",
                       "The password is kept there. The desktop then asks for that of the key ring.", frontWindow());
    sheet->setAsker(asker);
    sheet->addRefusingButton();
    QObject::connect(sheet->addDefaultButton("Unlock…"), &QPushButton::clicked, sheet, &QDialog::accept);
    return answerOf<bool>(sheet, alwaysSo);
}

QWidget *frontWindow()
{
    for (QWidget *window : QWidgetList { QApplication::activeModalWidget(), QApplication::activeWindow() }
             + QApplication::topLevelWidgets()) {
        if (window && window->isVisible() && (window->windowType() == Qt::Window || window->windowType() == Qt::Dialog))
            return window;
    }
    return nullptr;
}
