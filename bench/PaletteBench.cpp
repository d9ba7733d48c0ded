// The palette over 10,000 tables: opening it, and each key up to the finished picture.

#include "Frames.h"
#include "model/store/AppDatabase.h"
#include "palette/CommandPaletteView.h"
#include "palette/PaletteItems.h"
#include "support/TestRun.h"
#include "ui/look/Look.h"
#include "ui/overlays/KeyablePanel.h"

#include <QApplication>
#include <QLabel>
#include <QTest>

static QList<TableInfo> makeTables()
{
    const QStringList words { "orders", "Customers", "invoices", "events", "products", "payments", "audit" };
    QList<TableInfo> tables;
    for (int number = 0; number < 10'000; ++number) {
        tables.append({ .name = QString("%1_%2").arg(words[number % words.size()]).arg(number),
                        .schema = "public",
                        .columns = QList<ColumnDefinition>(10) });
    }
    return tables;
}

int main(int argc, char **argv)
{
    TestRun::begin();
    const QApplication application(argc, argv);
    Look::apply(Look::Appearance::Dark);
    const PaletteSources sources { .tables = makeTables() };
    for (int number = 0; number < 200; ++number)
        Frecency().recordUse("table:" + sources.tables[number * 37].id());
    // The program opens the local store and lists the fonts when it starts.
    AppDatabase::open().state().waitForFinished();
    QLabel window("Brindle");
    window.resize(1400, 900);
    window.show();
    QCoreApplication::processEvents();

    QList<double> openings, keys;
    for (int round = 0; round < 10; ++round) {
        CommandPaletteView *view = nullptr;
        std::unique_ptr<KeyablePanel> panel;
        openings << untilPainted([&] {
            view = new CommandPaletteView(loadPaletteItems(sources));
            panel = std::make_unique<KeyablePanel>(view, &window);
            while (view->controller().count() == 0)
                QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        });
        const auto press = [&](auto key) { keys << untilPainted([&] { QTest::keyClick(view->focusProxy(), key); }); };
        for (const QByteArray word : { "orders_42", "@s_1", "ents", "zebra" }) {
            for (const char character : word) {
                press(character);
                press(Qt::Key_Up);
            }
            for (qsizetype erased = 0; erased < word.size(); ++erased)
                press(Qt::Key_Backspace);
        }
    }

    printHeading("The command palette over 10,000 tables, until it is painted");
    printFigure("Opening, the first time", openings.first(), "ms", Aim::atMost, 50);
    printFigure("Opening, median", percentile(openings, 0.5), "ms", Aim::atMost, 50);
    printFigure("A key, median", percentile(keys, 0.5), "ms");
    printFigure("A key, 99th percentile", percentile(keys, 0.99), "ms", Aim::atMost, 8);
}
