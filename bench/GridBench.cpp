// The result grid with a million rows, with 500 columns and with cells of 10 MB: frames, sorting, searching, copying
// and memory. The reference for frames is a QTableView as it comes, over the same model.

#include "Measuring.h"
#include "grid/DataGridViewController.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTableView>
#include <ctime>

namespace {

constexpr QSize screenSize { 1920, 1080 };
constexpr int mostFrames = 200;
constexpr double frameAim = 8;
constexpr double pauseAim = 50;

struct Column {
    QString name;
    ColumnFormat format;
    std::function<std::string(quint64 row, quint64 random)> cell;
};

QueryResult makeResult(const QList<Column> &columns, qsizetype rowCount)
{
    QueryResult result { .rowCount = rowCount };
    std::vector<ColumnFormat> formats;
    for (const Column &column : columns) {
        result.columns.append({ column.name, "text", int(formats.size()) });
        formats.push_back(column.format);
    }
    const auto rows = ResultRows::create(formats);
    QRandomGenerator random(1);
    std::vector<std::string> cells(columns.size());
    for (qsizetype row = 0; row < rowCount; ++row) {
        std::ranges::transform(columns, cells.begin(),
                               [&](const Column &column) { return column.cell(row, random()); });
        rows->append(std::vector<std::string_view>(cells.begin(), cells.end()));
    }
    result.rows = rows;
    return result;
}

QList<Column> orderColumns()
{
    using std::to_string;
    return {
        { "id", ColumnFormat::integer, [](auto row, auto) { return to_string(row); } },
        { "quantity", ColumnFormat::integer, [](auto, auto random) { return to_string(random % 100); } },
        { "total", ColumnFormat::exactNumber, [](auto, auto random) { return to_string(random % 99999) + ".25"; } },
        { "customer", ColumnFormat::text, [](auto, auto random) { return "Customer Novák " + to_string(random); } },
        { "email", ColumnFormat::text, [](auto, auto random) { return to_string(random) + "@example.com"; } },
        { "placed_at", ColumnFormat::text,
          [](auto, auto random) { return to_string(1950 + random % 75) + "-03-28 08:00:07+01"; } },
        { "weight", ColumnFormat::double_, [](auto, auto random) { return to_string(double(random) / 1e7); } },
        { "shipping", ColumnFormat::json,
          [](auto, auto random) { return R"({"express": true, "parcel": )" + to_string(random) + '}'; } },
    };
}

struct Frames {
    QList<double> times;
    /// Without the time in which a busy machine ran others.
    double worstProcessorTime = 0;
};

double processorMilliseconds()
{
    timespec time {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

Frames framesOf(int steps, const std::function<void(int step)> &change)
{
    Frames frames;
    for (int step = 1; step <= steps; ++step) {
        const double before = processorMilliseconds();
        frames.times << millisecondsOf([&] {
            change(step);
            QCoreApplication::processEvents();
        });
        frames.worstProcessorTime = std::max(frames.worstProcessorTime, processorMilliseconds() - before);
    }
    return frames;
}

Frames framesOfDragging(QScrollBar *bar)
{
    const int steps = std::min(mostFrames, bar->maximum());
    return framesOf(steps, [bar, steps](int step) { bar->setValue(int(qint64(bar->maximum()) * step / steps)); });
}

void printFrames(const QString &name, const Frames &frames)
{
    printFigure(name + ", median frame", percentile(frames.times, 0.5), "ms");
    printFigure(name + ", worst frame", percentile(frames.times, 1), "ms", Aim::atMost, frameAim);
    printFigure(name + ", worst frame in processor time", frames.worstProcessorTime, "ms");
}

class GridBench {
public:
    GridBench()
    {
        showAndActivate(&m_grid, screenSize.width(), screenSize.height());
        // Fonts and glyphs are loaded once for the whole program.
        m_grid.showResult(makeResult(orderColumns(), 100), {});
        QCoreApplication::processEvents();
    }

    void show(const QString &title, const QueryResult &result)
    {
        printHeading(title);
        const double memory = memoryMegabytes();
        const double time = millisecondsOf([&] {
            m_grid.showResult(result, title);
            QCoreApplication::processEvents();
        });
        printFigure("until it is on screen", time, "ms", Aim::atMost, 100);
        printFigure("memory beyond the result", std::max(0.0, memoryMegabytes() - memory), "MB");
    }

    void scroll()
    {
        QScrollBar *down = m_table->verticalScrollBar();
        printFrames("wheel", framesOf(std::min(mostFrames, down->maximum() / 3), [down](int step) {
                        down->setValue(3 * step);
                    }));
        printFrames("dragged from end to end", framesOfDragging(down));
        if (m_table->horizontalScrollBar()->maximum() > 0)
            printFrames("dragged sideways", framesOfDragging(m_table->horizontalScrollBar()));
        m_table->horizontalScrollBar()->setValue(0);
        printFrames("column resized",
                    framesOf(mostFrames, [this](int step) { m_table->setColumnWidth(0, 80 + step); }));

        QTableView reference;
        reference.setModel(m_table->model());
        reference.verticalHeader()->hide();
        reference.verticalHeader()->setDefaultSectionSize(m_table->rowHeight(0));
        reference.resize(screenSize);
        reference.show();
        QCoreApplication::processEvents();
        printFigure("reference: plain view dragged, median frame",
                    percentile(framesOfDragging(reference.verticalScrollBar()).times, 0.5), "ms");
    }

    void sort(int column)
    {
        m_grid.resetSorts();
        m_grid.selectRow(0);
        QHeaderView *header = m_table->horizontalHeader();
        // Rows in a new order are no longer selected.
        await(
            "sort by " + m_grid.queryResult()->columns[column].name, [&] { emit header->sectionClicked(column); },
            [this] { return !m_table->selectionModel()->hasSelection(); });
    }

    void search(const QString &query)
    {
        const QSignalSpy answers(&m_grid, &DataGridViewController::searchChanged);
        await("search for " + query, [&] { m_grid.search(query); }, [&] { return !answers.isEmpty(); });
        m_grid.search({});
    }

    void copy(ExportFormat format)
    {
        const QSignalSpy changes(QGuiApplication::clipboard(), &QClipboard::dataChanged);
        await("copy as " + rawValue(format), [&] { m_grid.copyResults(format); }, [&] { return !changes.isEmpty(); });
        QGuiApplication::clipboard()->clear();
    }

private:
    static void await(const QString &name, const std::function<void()> &start, const std::function<bool()> &isDone)
    {
        double longestPause = 0;
        const double time = millisecondsOf([&] {
            longestPause = millisecondsOf(start);
            for (; !isDone(); QThread::usleep(500))
                longestPause = std::max(longestPause, millisecondsOf([] { QCoreApplication::processEvents(); }));
        });
        printFigure(name, time, "ms");
        printFigure("  longest pause of the window", longestPause, "ms", Aim::atMost, pauseAim);
    }

    DataGridViewController m_grid;
    QTableView *m_table = m_grid.findChild<QTableView *>();
};

}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Light);
    GridBench bench;

    bench.show("1,000,000 rows of 8 columns", makeResult(orderColumns(), 1'000'000));
    bench.scroll();
    for (const int column : { 1, 2, 3, 4 })
        bench.sort(column);
    for (const char *query : { "12345@", "e", "NOVÁK 77" })
        bench.search(query);
    bench.copy(ExportFormat::csv);

    QList<Column> wide;
    while (wide.size() < 500)
        wide.append(orderColumns()[wide.size() % 8]);
    bench.show("10,000 rows of 500 columns", makeResult(wide, 10'000));
    bench.scroll();
    bench.sort(3);
    bench.search("12345@");

    const auto tenMegabytes
        = [](quint64, quint64 random) { return std::string(10 << 20, 'x') + std::to_string(random); };
    bench.show(
        "60 rows with a text and a blob of 10 MB each",
        makeResult({ { "text", ColumnFormat::text, tenMegabytes }, { "blob", ColumnFormat::data, tenMegabytes } }, 60));
    bench.scroll();
    bench.sort(0);
    bench.search("x12");
}
