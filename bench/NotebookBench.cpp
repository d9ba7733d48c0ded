// How soon a long notebook is on the screen, and how soon one that is full of results answers a key.

#include "Frames.h"
#include "notebooks/NotebookViewController.h"
#include "notebooks/document/NotebookFormat.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "tabcontent/NotebookTabViewController.h"
#include "tabs/TabsCoordinator.h"
#include "ui/Layouts.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QJsonDocument>
#include <QScrollArea>
#include <QScrollBar>

namespace {

CellResult tenColumns(int rowCount)
{
    QList<ColumnInfo> columns;
    for (int column = 0; column < 10; ++column)
        columns.append({ "column_" + QString::number(column), "text" });
    QList<QList<DatabaseValue>> rows(rowCount);
    for (int row = 0; row < rowCount; ++row) {
        for (int pair = 0; pair < 5; ++pair) {
            rows[row] << DatabaseValue::text("Customer " + QString::number(row + pair))
                      << DatabaseValue::decimal(QString::number(row * 37 % 1000 + pair) + ".90");
        }
    }
    return CellResult::from(QueryResult::fromValues(columns, rows));
}

/// Every fourth cell has a chart.
QString writeNotebookOf(int cellCount, int rowsInEach)
{
    NotebookDocument document;
    const CellResult result = tenColumns(rowsInEach);
    for (int index = 0; index < cellCount; ++index) {
        document.cells.append({ .id = NotebookCell::freshId(),
                                .source = "SELECT *\nFROM customer\nWHERE total > 100\n",
                                .result = result });
        if (index % 4 == 0)
            document.cells.last().chart = { ChartType::bar, "column_0", "column_1" };
    }
    const QString path = TestRun::makeFolder() + "/bench.bnnotebook";
    writeNotebook(document, path);
    return path;
}

struct Window : QWidget {
    Window()
    {
        flushColumn(this);
        showAndActivate(this, 1200, 800);
    }

    /// Returns when its first cells are painted.
    std::unique_ptr<NotebookTabViewController> open(const QString &path)
    {
        const QUuid id = notebookIdentifier(path);
        const TabModel model { .kind = TabKind::notebook(id), .payload = NotebookPayload { id, path } };
        auto tab = std::make_unique<NotebookTabViewController>(model, tabs, connections, store);
        layout()->addWidget(tab.get());
        tab->show();
        tab->setFocus();
        while (!tab->inner())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        untilPainted([] { });
        return tab;
    }

    TabsCoordinator tabs;
    ConnectionManager connections;
    NotebookStore store { TestRun::makeFolder() };
};

/// Unlike the clock, it does not count what a busy machine gives to others.
double processorMilliseconds()
{
    timespec time {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

void measureOpening(Window &window)
{
    printHeading("A notebook of 200 cells, each with 100 rows of 10 columns");
    const QString path = writeNotebookOf(200, 100);
    std::unique_ptr<NotebookTabViewController> tab;
    const auto open = [&] {
        tab.reset();
        return millisecondsOf([&] { tab = window.open(path); });
    };
    const auto parse = [&] { return millisecondsOf([&] { QJsonDocument::fromJson(*readFile(path)); }); };
    printFigure("opening, the first time", open(), "ms", Aim::atMost, 300);
    const QList<double> medians = mediansInTurn({ open, parse });
    printFigure("opening again", medians[0], "ms", Aim::atMost, 300);
    printFigure("QJsonDocument, parsing the file only", medians[1], "ms");

    QScrollBar *bar = tab->findChild<QScrollArea *>()->verticalScrollBar();
    measureFrames("scrolling through new cells", [bar](int) { bar->setValue(bar->value() + 60); });
}

void measureTyping(Window &window)
{
    printHeading("A notebook with 4 million stored values");
    const QString path = writeNotebookOf(20, 20'000);
    std::unique_ptr<NotebookTabViewController> tab;
    printFigure("opening", millisecondsOf([&] { tab = window.open(path); }), "ms");
    printFigure("saving", millisecondsOf([&] { writeNotebook(tab->inner()->document(), path + "2"); }), "ms");

    const QString text = "AND (total < 200 OR total = 300) ";
    QList<double> times;
    QList<double> processorTimes;
    QSet<QDateTime> versions;
    for (int key = 0; key < 600; ++key) {
        const double before = processorMilliseconds();
        times << untilPainted([&] { QTest::keyClicks(window.focusWidget(), text[key % text.size()]); });
        // What the main thread does between two keys would hold up the second.
        for (int pause = 0; pause < 10; ++pause) {
            QThread::msleep(2);
            times.last() = std::max(times.last(), untilPainted([] { }));
        }
        processorTimes << processorMilliseconds() - before;
        versions << QFileInfo(path).lastModified();
    }
    printFigure("keystroke, median", percentile(times, 0.5), "ms");
    printFigure("keystroke, 99th percentile", percentile(times, 0.99), "ms", Aim::atMost, 8);
    printFigure("processor time from key to key, 99th percentile", percentile(processorTimes, 0.99), "ms");
    printFigure("saves meanwhile", double(versions.size() - 1), "", Aim::atLeast, 1);
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Light);
    Window window;
    measureOpening(window);
    measureTyping(window);
}
