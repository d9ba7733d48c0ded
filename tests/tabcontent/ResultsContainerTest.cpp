#include "grid/DataGridViewController.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "tabcontent/results/ResultsContainerVC.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/EmptyStateView.h"
#include "ui/feedback/ErrorBannerView.h"
#include "ui/feedback/ProgressBarView.h"

#include <QApplication>
#include <QLabel>

namespace {

SQLStatementResult statement(const QString &sql, int rowCount, double seconds = 0.042)
{
    QList<QList<DatabaseValue>> rows;
    for (int row = 0; row < rowCount; ++row)
        rows.append({ DatabaseValue::integer(row), DatabaseValue::text(sql) });
    QueryResult result = QueryResult::fromValues({ { "id", "int8" }, { "source", "text" } }, rows);
    result.executionTime = seconds;
    return { sql, result };
}

class ResultsContainer : public testing::Test {
protected:
    ResultsContainer()
    {
        results.resize(800, 320);
        results.show();
    }

    QString labelText(const char *name) const { return results.findChild<QLabel *>(name)->text(); }
    QString status() const { return (labelText("rowCount") + ' ' + labelText("executionTime")).trimmed(); }

    QString visibleParts() const
    {
        const std::pair<const char *, const QWidget *> parts[] = {
            { "empty", results.findChild<EmptyStateView *>() },
            { "picker", picker },
            { "grid", &results.dataGrid() },
            { "replacement", results.replacement() },
            { "banner", banner },
            { "progress", results.findChild<ProgressBarView *>({}, Qt::FindDirectChildrenOnly) },
        };
        QStringList names;
        for (const auto &[name, view] : parts) {
            if (view && view->isVisible())
                names.append(name);
        }
        return names.join(' ');
    }

    ResultsContainerVC results;
    SegmentedPicker *picker = results.findChild<SegmentedPicker *>();
    ErrorBannerView *banner = results.findChild<ErrorBannerView *>({}, Qt::FindDirectChildrenOnly);
};

}

TEST_F(ResultsContainer, FollowsARunFromStartToEnd)
{
    savePictures(&results, "results-empty");
    results.showRunning();
    EXPECT_EQ(visibleParts(), "empty progress");
    const auto showsSeconds
        = [this] { return !visibleTexts(&results).filter(QRegularExpression("^[1-9] s$")).isEmpty(); };
    EXPECT_TRUE(eventually(showsSeconds));
    results.showRunning("Waits for its turn");
    EXPECT_THAT(visibleTexts(&results), testing::Contains("Running…"));
    EXPECT_TRUE(showsSeconds()) << "it goes on";
    results.showStatementResults({ statement("SELECT 1", 1) });
    results.showStatementResults({});
    EXPECT_EQ(visibleParts(), "grid");
    EXPECT_EQ(status(), "1 row · 42 ms");

    results.showError("Not connected", "Connect to a database first.");
    EXPECT_EQ(visibleParts(), "grid banner");
    results.showRunning();
    EXPECT_EQ(visibleParts(), "grid progress");
    EXPECT_EQ(status(), "");
    EXPECT_TRUE(results.dataGrid().queryResult());

    results.showFailedRun("ERROR: column o.stat does not exist\nLINE 7:   AND o.stat = 'open'");
    EXPECT_EQ(visibleParts(), "grid banner");
    EXPECT_FALSE(results.dataGrid().queryResult());
    savePictures(&results, "results-failed");

    for (const bool isConnectionProblem : { false, true }) {
        results.showFailedRun("Query failed", {}, isConnectionProblem);
        results.dismissConnectionProblem();
        EXPECT_EQ(visibleParts(), isConnectionProblem ? "empty" : "grid banner");
    }
    EXPECT_THAT(visibleTexts(&results), testing::Contains("Run a query to see results"));
}

TEST_F(ResultsContainer, FindsTextInItsRows)
{
    showAndActivate(&results, 800, 320);
    results.showStatementResults({ statement("SELECT 1", 20) });
    results.dataGrid().setFocus();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_F, Qt::ControlModifier);
    QTest::keyClicks(QApplication::focusWidget(), "19");
    EXPECT_TRUE(eventually([this] { return visibleTexts(&results).contains("1 of 1"); }));
    savePictures(&results, "results-find");
    results.showStatementResults({ statement("SELECT 2", 2) });
    EXPECT_TRUE(eventually([this] { return visibleTexts(&results).contains("No matches"); }));
    results.showFailedRun("ERROR: no such column");
    const QWidget *bar = QApplication::focusWidget()->parentWidget();
    EXPECT_TRUE(eventually([&] { return banner->y() > bar->mapTo(&results, QPoint(0, bar->height())).y(); }));
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
    EXPECT_FALSE(visibleTexts(&results).contains("No matches"));
}

TEST_F(ResultsContainer, OffersEachStatementOfAScript)
{
    results.showStatementResults({ statement("SELECT  1\n\tFROM t", 20), statement("DELETE FROM carts", 0, 12.346),
                                   statement("SELECT * FROM orders WHERE id > 100", 2, 0.9996) });
    EXPECT_EQ(visibleParts(), "picker grid");
    EXPECT_EQ(labelText("resultSummary"), "3 statements executed · 3 results");
    EXPECT_EQ(status(), "20 rows · 42 ms");
    savePictures(&results, "results-script");

    QTest::keyClick(picker, Qt::Key_Right);
    EXPECT_EQ(status(), "0 rows · 12.35 s");
    QTest::mouseClick(picker, Qt::LeftButton, {}, { picker->width() - 10, 10 });
    EXPECT_EQ(status(), "2 rows · 1.00 s");
    EXPECT_EQ(results.dataGrid().cellValue(0, 1).asText(), "SELECT * FROM orders WHERE id > 100");

    results.showRunning();
    results.showError("Explain failed");
    EXPECT_EQ(visibleParts(), "picker grid banner");
    EXPECT_THAT(status().toStdString(), testing::StartsWith("2 rows"));

    results.showStatementResults(QList<SQLStatementResult>(5000, statement("INSERT INTO orders VALUES (1, 2, 3)", 1)));
    EXPECT_EQ(picker->currentIndex(), 0);
    savePicture(&results, "results-long-script");
    results.showRunning();
    EXPECT_EQ(visibleParts(), "grid progress");
}

TEST_F(ResultsContainer, AReplacementHidesNoErrorAndGoesWithTheNextOutcome)
{
    const QList<std::function<void()>> outcomes {
        [this] { results.showStatementResults({ statement("SELECT 1", 1) }); },
        [this] { results.showFailedRun("syntax error"); },
        [this] { results.showReplacement(new QWidget); },
    };
    for (const auto &outcome : outcomes) {
        const QPointer plan = new QLabel("plan");
        results.showReplacement(plan);
        EXPECT_EQ(visibleParts(), "replacement");
        results.showError("Explain failed");
        EXPECT_TRUE(banner->isAncestorOf(results.childAt(banner->geometry().center())));
        results.showRunning();
        EXPECT_EQ(visibleParts(), "replacement progress");

        outcome();
        EXPECT_FALSE(plan->isVisible());
        EXPECT_TRUE(eventually([&] { return !plan; }));
    }
}
