#include "support/Widgets.h"

#include <QPushButton>

QT_BEGIN_NAMESPACE
/// QTest keeps its own clicks too far apart for a double-click on two windows.
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow *window, const QPointF &local, const QPointF &global,
                                      Qt::MouseButtons state, Qt::MouseButton button, QEvent::Type type,
                                      Qt::KeyboardModifiers modifiers, int timestamp);
QT_END_NAMESPACE

TEST(SecondClick, DoesNothingToWhatLiesUnderAPopupThatTheFirstOneHasClosed)
{
    int presses = 0;
    QPushButton beneath;
    QObject::connect(&beneath, &QPushButton::pressed, [&presses] { ++presses; });
    showAndActivate(&beneath);
    QWidget popup(nullptr, Qt::Popup);
    QPushButton chosen(&popup);
    QObject::connect(&chosen, &QPushButton::clicked, &popup, &QWidget::close);
    popup.setGeometry(beneath.geometry());
    popup.show();

    auto click = [time = 1000](QWidget &widget) mutable {
        const QPoint place(5, 5);
        for (const auto type : { QEvent::MouseButtonPress, QEvent::MouseButtonRelease }) {
            qt_handleMouseEvent(widget.windowHandle(), place, widget.mapToGlobal(place),
                                type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton, Qt::LeftButton, type,
                                {}, time += 50);
            QCoreApplication::processEvents();
        }
    };
    click(popup);
    ASSERT_FALSE(popup.isVisible());
    click(beneath);
    EXPECT_EQ(presses, 0);
    click(beneath);
    EXPECT_EQ(presses, 1);
}
