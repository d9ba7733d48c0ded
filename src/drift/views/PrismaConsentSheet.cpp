#include "drift/views/PrismaConsentSheet.h"

#include "drift/check/prisma/PrismaDriftConsent.h"
#include "platform/waiting/Await.h"
#include "ui/overlays/Alerts.h"
#include "ui/overlays/Sheet.h"

#include <QPushButton>

QCoro::Task<bool> askForPrismaConsent(QWidget *window, ResolvedPrismaCLI cli, std::stop_token stop, Asker asker)
{
    const QString explanation = "Brindle will execute this verified project-local code:\n\nProject: " + cli.projectRoot
        + "\nNode.js: " + cli.nodePath + "\nPrisma " + cli.version + ": " + cli.entryPoint
        + "\n\nThe database datasource is passed only through the child process environment. Brindle runs read-only "
          "prisma migrate diff and never executes the returned SQL.";
    const QPointer<Sheet> sheet
        = Sheet::alert("exclamationmark.triangle.fill", "Enable Prisma Drift for this project?", explanation, window);
    sheet->setFixedWidth(560);
    sheet->setAsker(asker);
    sheet->addRefusingButton();
    QObject::connect(sheet->addDefaultButton("Enable Prisma Drift"), &QPushButton::clicked, sheet, &QDialog::accept);
    // An agent's check may ask the same at the same time.
    settings().observe(PrismaDriftConsent::fingerprints, sheet, [sheet, fingerprint = cli.fingerprint] {
        if (PrismaDriftConsent::isGranted(fingerprint))
            sheet->accept();
    });

    const QFuture<int> answer = openAndAwait(sheet, alwaysSo);
    const std::stop_callback withdraw(stop, [sheet] {
        if (sheet)
            sheet->takeBack();
    });
    co_return co_await asTask(answer) == QDialog::Accepted;
}
