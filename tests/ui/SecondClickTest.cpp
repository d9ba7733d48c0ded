#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/controls/SecondClick.h"

#include <QPushButton>

QT_BEGIN_NAMESPACE
/// QTest keeps its own clicks too far apart for a double-click on two windows.
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow *window, const QPointF &local, const QPointF &global,
                                      Qt::MouseButtons state, Qt::MouseButton button, QEvent::Type type,
                                      Qt::KeyboardModifiers modifiers, int timestamp);
QT_END_NAMESPACE

namespace {

class PopupClicks : public testing::Test {
protected:
    PopupClicks()
    {
        time += 10000;
        QObject::connect(&beneath, &QPushButton::pressed, [this] { ++presses; });
        showAndActivate(&beneath);
        popup.setGeometry(QRect(beneath.geometry().topLeft(), QSize(100, 100)));
        popup.show();
    }

    /// Each soon after the one before.
    void click(QWidget &widget, QPoint place)
    {
        for (const auto type : { QEvent::MouseButtonPress, QEvent::MouseButtonRelease }) {
            qt_handleMouseEvent(widget.windowHandle(), place, widget.mapToGlobal(place),
                                type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton, Qt::LeftButton, type,
                                {}, time += 50);
            QCoreApplication::processEvents();
        }
    }

    QPushButton beneath;
    QWidget popup { nullptr, Qt::Popup };
    int presses = 0;
    static inline int time = 1000;
};

}

TEST_F(PopupClicks, TheSecondDoesNothingToWhatLiesUnderAPopupThatTheFirstOneHasClosed)
{
    QPushButton chosen(&popup);
    QObject::connect(&chosen, &QPushButton::clicked, &popup, &QWidget::close);
    chosen.show();
    click(popup, { 5, 5 });
    ASSERT_FALSE(popup.isVisible());
    click(beneath, { 5, 5 });
    EXPECT_EQ(presses, 0);
    click(beneath, { 5, 5 });
    EXPECT_EQ(presses, 1);
}

TEST_F(PopupClicks, TheSecondCountsWhereTheFirstOneHasClosedAPopupFromBesideIt)
{
    const QPoint place(300, 300);
    click(popup, popup.mapFromGlobal(beneath.mapToGlobal(place)));
    ASSERT_FALSE(popup.isVisible());
    const int before = presses;
    click(beneath, place);
    EXPECT_EQ(presses, before + 1);
}

TEST(SecondClick, TooLateForStopStartsNothingUntilThePointerHasLeft)
{
    QPushButton button;
    int clicks = 0;
    QObject::connect(&button, &QPushButton::clicked, [&clicks] { ++clicks; });
    showAndActivate(&button);
    const QPoint place = button.rect().center();
    const auto click = [&] { QTest::mouseClick(&button, Qt::LeftButton, {}, place); };
    const auto run = [&button](int time) {
        setMeansStop(&button, true);
        QTest::qWait(time);
        setMeansStop(&button, false);
    };
    QTest::mouseMove(&button, place);
    run(10);
    click();
    EXPECT_EQ(clicks, 1) << "nobody could have pressed Stop";

    run(510);
    QTest::qWait(QApplication::doubleClickInterval() + 10);
    click();
    EXPECT_EQ(clicks, 1);
    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(&button, &leave);
    click();
    EXPECT_EQ(clicks, 2);

    run(510);
    EXPECT_TRUE(eventually([&] { return click(), clicks == 3; })) << "a second is enough";

    setMeansStop(&button, true);
    QTest::mousePress(&button, Qt::LeftButton, {}, place);
    setMeansStop(&button, false);
    QTest::mouseRelease(&button, Qt::LeftButton, {}, place);
    EXPECT_EQ(clicks, 3) << "the click began on Stop";
}
