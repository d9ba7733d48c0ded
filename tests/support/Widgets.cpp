#include "support/Widgets.h"

#include "support/Testing.h"
#include "ui/overlays/QuestionBar.h"
#include "ui/overlays/Sheet.h"

#include <QAbstractButton>
#include <QApplication>
#include <QContextMenuEvent>
#include <QLabel>
#include <QMenu>
#include <QWheelEvent>

QAbstractButton *findButton(const QWidget *view, const QString &text)
{
    for (auto *button : view->findChildren<QAbstractButton *>()) {
        if (button->isVisibleTo(view)
            && (button->text().replace("&&", "&") == text || button->accessibleName() == text))
            return button;
    }
    return nullptr;
}

void clickButton(const QWidget *view, const QString &text)
{
    QAbstractButton *button = nullptr;
    if (!eventually([&] { return (button = findButton(view, text)) && button->isEnabled(); }))
        throw Error("There is no enabled button " + text);
    button->click();
}

QStringList visibleTexts(const QWidget *view)
{
    QStringList texts;
    for (const auto *label : view->findChildren<QLabel *>()) {
        if (label->isVisibleTo(view) && !label->text().isEmpty())
            texts << label->text();
    }
    return texts;
}

QMenu *openContextMenu(QWidget *widget, QPoint place)
{
    if (QWidget *open = QApplication::activePopupWidget())
        open->close();
    // A change of focus that is still under way would close the new menu.
    QCoreApplication::processEvents();
    QContextMenuEvent event(QContextMenuEvent::Mouse, place, widget->mapToGlobal(place));
    QApplication::sendEvent(widget, &event);
    return qobject_cast<QMenu *>(QApplication::activePopupWidget());
}

void chooseMenuItem(QMenu *menu, const QString &title)
{
    for (QAction *action : menu ? menu->findChildren<QAction *>() : QList<QAction *>()) {
        if (action->text().section('\t', 0, 0).replace("&&", "&") == title) {
            menu->close();
            return action->trigger();
        }
    }
    throw Error("There is no menu item " + title);
}

QDialog *frontSheet()
{
    auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
    for (const QWidget *window : dialog ? QWidgetList { dialog } : QApplication::topLevelWidgets()) {
        if (Sheet *sheet = Sheet::topmostIn(window))
            return sheet;
    }
    return dialog;
}

QWidget *waitingQuestion()
{
    QuestionBar *bar = QuestionBar::shared();
    return bar && bar->isVisible() ? bar : nullptr;
}

QDialog *waitForSheet()
{
    QDialog *sheet = nullptr;
    const auto isOpen = [&sheet] {
        sheet = frontSheet();
        if (!sheet && waitingQuestion())
            findButton(waitingQuestion(), "Show…")->click();
        return sheet;
    };
    if (!eventually(isOpen))
        throw Error("No sheet opened");
    return sheet;
}

void showAndActivate(QWidget *window, int width, int height)
{
    window->resize(width, height);
    window->show();
    window->activateWindow();
    EXPECT_TRUE(eventually([window] { return window->isActiveWindow(); }));
}

void dragMouse(QWidget *widget, QPoint from, QPoint to)
{
    QTest::mousePress(widget, Qt::LeftButton, {}, from);
    QTest::mouseMove(widget, to);
    QTest::mouseRelease(widget, Qt::LeftButton, {}, to);
}

void turnWheel(QWidget *widget, QPoint position, int notches, Qt::KeyboardModifiers modifiers)
{
    QWheelEvent wheel(position, widget->mapToGlobal(position), {}, { 0, notches * QWheelEvent::DefaultDeltasPerStep },
                      Qt::NoButton, modifiers, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(widget, &wheel);
}
