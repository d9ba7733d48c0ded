#include "ui/overlays/Alerts.h"

#include "platform/waiting/Cause.h"
#include "ui/Labels.h"
#include "ui/overlays/Sheet.h"

#include <QApplication>
#include <QPushButton>

template <typename Answer> static QFuture<Answer> answerOf(QDialog *sheet)
{
    const auto promise = std::make_shared<QPromise<Answer>>();
    const auto settle = [promise, cause = Cause::current()](int code) {
        if (code != QDialog::Rejected)
            cause.renew();
        if (promise->addResult(Answer(code)))
            promise->finish();
    };
    promise->start();
    QObject::connect(sheet, &QDialog::finished, settle);
    QObject::connect(sheet, &QObject::destroyed, [settle] { settle(QDialog::Rejected); });
    sheet->open();
    return promise->future();
}

QFuture<int> openAndAwait(QDialog *sheet) { return answerOf<int>(sheet); }

static constexpr auto warningSymbol = "exclamationmark.triangle.fill";

static QWidget *windowOf(QWidget *view) { return view ? view->window() : nullptr; }

void showAlert(QWidget *view, const QString &title, const QString &explanation)
{
    Sheet::notice(warningSymbol, title, errorExcerpt(explanation), windowOf(view))->open();
}

void showUnaskedAlert(QWidget *view, const QString &title, const QString &explanation)
{
    Sheet *sheet = Sheet::notice(warningSymbol, title, errorExcerpt(explanation), windowOf(view));
    sheet->waitInBar();
}

QFuture<bool> confirmDestructive(QWidget *view, const QString &title, const QString &explanation, const QString &action,
                                 const Asker &asker)
{
    Sheet *sheet = Sheet::alert(warningSymbol, title, explanation, windowOf(view));
    sheet->setAsker(asker);
    QPushButton *cancel = sheet->addRefusingButton();
    cancel->setDefault(true); // so that the button that Return presses is marked
    cancel->setFocus();
    QPushButton *confirm = sheet->addButton(action);
    confirm->setProperty("danger", true);
    QObject::connect(confirm, &QPushButton::clicked, sheet, &QDialog::accept);
    if (view) // nobody would act on the answer
        QObject::connect(view, &QObject::destroyed, sheet, &QObject::deleteLater);
    return answerOf<bool>(sheet);
}

QFuture<bool> askToUnlockKeyRing(const Asker &asker)
{
    Sheet *sheet
        = Sheet::alert("lock", "Unlock the key ring?",
                       "The password is kept there. The desktop then asks for that of the key ring.", frontWindow());
    sheet->setAsker(asker);
    sheet->addRefusingButton();
    QObject::connect(sheet->addDefaultButton("Unlock…"), &QPushButton::clicked, sheet, &QDialog::accept);
    return answerOf<bool>(sheet);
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
