#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/look/BNThemedView.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/feedback/EmptyStateView.h"
#include "ui/feedback/ErrorBannerView.h"
#include "ui/feedback/ToastManager.h"
#include "ui/feedback/ToastView.h"
#include "ui/overlays/Alerts.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QSignalSpy>

namespace {

TEST(Feedback, BannerAndEmptyStateShowTheirTextsAndReportClicks)
{
    BNThemedView window(DesignTokens::Color::controlBackground);
    auto *banner = new ErrorBannerView;
    auto *empty = new EmptyStateView("tablecells", "Nothing yet", "Add a connection to begin.", "Add", "Explore");
    auto *column = new QVBoxLayout(&window);
    column->addWidget(banner);
    column->addWidget(empty, 1);
    showAndActivate(&window, 600, 360);
    const QSignalSpy dismissed(banner, &ErrorBannerView::dismissed), added(empty, &EmptyStateView::primaryAction);

    banner->showError("Query failed: column \"<b>\" does not exist", "Check the name.");
    savePictures(&window, "feedback");
    EXPECT_EQ(visibleTexts(banner), (QStringList { "Query failed: column \"<b>\" does not exist", "Check the name." }));
    EXPECT_EQ(findButton(banner, "Dismiss")->accessibleDescription(),
              "Query failed: column \"<b>\" does not exist\nCheck the name.");
    banner->showError(QString("a line of a long statement\n").repeated(10'000));
    EXPECT_EQ(visibleTexts(banner).size(), 1);
    EXPECT_LT(banner->heightForWidth(580), 300);

    clickButton(banner, "Dismiss");
    clickButton(empty, "Add");
    EXPECT_TRUE(banner->isHidden());
    EXPECT_EQ(dismissed.size(), 1);
    EXPECT_EQ(added.size(), 1);
}

TEST(Feedback, AnEmptyStateGivesUpItsSymbolBeforeItsWords)
{
    QWidget window;
    auto *empty = new EmptyStateView("tablecells", "Nothing yet", "Run a query.");
    auto *column = new QVBoxLayout(&window);
    column->setSizeConstraint(QLayout::SetNoConstraint);
    column->setContentsMargins({});
    column->addWidget(empty);
    const auto *symbol = empty->findChild<SymbolView *>();
    for (const auto &[height, showsSymbol] : { std::pair(200, true), { 76, false }, { 200, true } }) {
        showAndActivate(&window, 300, height);
        EXPECT_TRUE(eventually([&] { return symbol->isVisible() == showsSymbol; })) << height;
    }
}

TEST(Feedback, ABannerBreaksANameThatIsLongerThanALine)
{
    QWidget window;
    auto *banner = new ErrorBannerView;
    auto *column = new QVBoxLayout(&window);
    column->addWidget(banner);
    column->addStretch();
    showAndActivate(&window, 600, 360);
    const auto showsItsEnd = [banner](const QString &name) {
        banner->showError(name + "a");
        QCoreApplication::processEvents();
        const QImage before = banner->grab().toImage();
        banner->showError(name + "b");
        QCoreApplication::processEvents();
        return banner->grab().toImage() != before;
    };
    const QString name = QString("customer_").repeated(20);
    EXPECT_TRUE(showsItsEnd(name));
    EXPECT_EQ(visibleTexts(banner), QStringList { name + "b" });
    EXPECT_EQ(window.width(), 600);

    const int height = banner->height();
    window.resize(300, 360);
    EXPECT_TRUE(eventually([&] { return banner->height() > height; }));
    savePictures(&window, "feedback-long-name");
}

TEST(Toasts, KeepTheNewestThreeStackedAndGoByThemselves)
{
    QWidget window;
    showAndActivate(&window, 600, 300);
    auto *toasts = new ToastManager(&window);
    for (const char *title : { "1", "2", "3", "4", "5" })
        toasts->show(title, "42 ms");
    const auto cards = [&window] {
        QStringList places;
        for (const auto *toast : window.findChildren<ToastView *>())
            places << toast->accessibleName() + '@' + QString::number(toast->y() + Look::shadowExtent);
        return places;
    };
    EXPECT_TRUE(eventually([&] { return cards() == QStringList { "3@8", "4@54", "5@100" }; }));
    savePictures(&window, "toasts");
    EXPECT_TRUE(eventually([&] { return cards().isEmpty(); }));
}

TEST(Toasts, GrowToTheLeftForALongTitle)
{
    QWidget window;
    showAndActivate(&window, 600, 300);
    auto *toasts = new ToastManager(&window);
    toasts->show("Saved", "42 ms");
    toasts->show("12 statements executed — 1,194,000 rows changed", "42 ms");
    const auto cards = window.findChildren<ToastView *>();
    EXPECT_LT(cards[1]->x(), cards[0]->x());
    EXPECT_EQ(cards[1]->geometry().right(), cards[0]->geometry().right());
}

TEST(Toasts, GiveALongExplanationFurtherLinesAndMakeRoomForThem)
{
    QWidget window;
    showAndActivate(&window, 600, 300);
    auto *toasts = new ToastManager(&window);
    toasts->show("Save Failed",
                 "“Sales 2026.bnnotebook” was renamed, moved or deleted. Keep your version with Save As…, "
                 "or close the tab and open the file again.",
                 ToastStyle::warning);
    toasts->show("Saved", "42 ms");
    const auto cards = window.findChildren<ToastView *>();
    EXPECT_GT(cards[0]->height(), cards[1]->height());
    EXPECT_EQ(cards[1]->y() - cards[0]->y(), cards[0]->height() - 2 * Look::shadowExtent + 6);
    QTest::qWait(300); // until they have faded in
    savePictures(&window, "toast-long");
}

TEST(Alerts, AWordThatCannotBeWrappedIsShownWhole)
{
    QWidget window;
    showAndActivate(&window, 900, 500);
    showAlert(&window, "Refused", "The key SHA256:" + QString(43, 'N') + " is revoked.");
    const QDialog *sheet = waitForSheet();
    for (const auto *label : sheet->findChildren<QLabel *>())
        EXPECT_GE(label->visibleRegion().boundingRect().width(), label->minimumSizeHint().width()) << label->text();
}

TEST(Alerts, ALongErrorLeavesTheButtonOnTheScreen)
{
    QWidget window;
    showAndActivate(&window);
    showAlert(&window, "Export failed", QString("a line of a long statement\n").repeated(200));
    QDialog *sheet = waitForSheet();
    EXPECT_LT(sheet->height(), window.height());
    clickButton(sheet, "OK");
}

TEST(Alerts, OnlyTheActionButtonConfirms)
{
    auto window = std::make_unique<QWidget>();
    showAndActivate(window.get());
    const auto ask
        = [&window] { return confirmDestructive(window.get(), "Delete it?", "This is for good.", "Delete", alwaysSo); };

    auto answer = ask();
    savePictures(window.get(), "alert");
    EXPECT_TRUE(findButton(waitForSheet(), "Cancel")->property("default").toBool()) << "marked, as Return presses it";
    clickButton(waitForSheet(), "Delete");
    EXPECT_TRUE(wait(answer));

    // Return presses the button that has the keyboard, which at first is the harmless one.
    for (const auto &[keys, isConfirmed] : { std::pair { QList { Qt::Key_Escape }, false },
                                             { { Qt::Key_Return }, false },
                                             { { Qt::Key_Tab, Qt::Key_Return }, true } }) {
        answer = ask();
        const QWidget *sheet = waitForSheet();
        for (const Qt::Key key : keys)
            QTest::keyClick(sheet->focusWidget(), key);
        EXPECT_EQ(wait(answer), isConfirmed);
    }

    answer = ask();
    window.reset();
    EXPECT_FALSE(wait(answer));
}

}
