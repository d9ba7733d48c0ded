// 200 tabs: what switching, scrolling and closing cost until the window is painted, and what saving them costs.

#include "Measuring.h"
#include "support/TestRun.h"
#include "tabcontent/frame/PlaceholderTabViewController.h"
#include "tabcontent/frame/TabBarView.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabs/TabPersistenceController.h"
#include "tabs/TabRouter.h"
#include "tabs/TabsCoordinator.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QBoxLayout>
#include <QWheelEvent>

static constexpr int tabCount = 200;
static constexpr double frameMilliseconds = 16;

static void measure(const QString &name, const std::function<void()> &action, double limit = frameMilliseconds)
{
    QList<double> times;
    for (int round = 1; round < tabCount; ++round) {
        times << millisecondsOf([&action] {
            action();
            QCoreApplication::processEvents();
        });
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    printFigure(name + ", 95th percentile", percentile(times, 0.95), "ms", Aim::atMost, limit);
}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Light);

    TabsCoordinator tabs;
    TabPersistenceController saving(tabs);
    QWidget window;
    auto *bar = new TabBarView(tabs);
    auto *column = new QVBoxLayout(&window);
    column->addWidget(bar);
    column->addWidget(new TabContentContainer(
        tabs, [&tabs](const TabModel &tab) { return new PlaceholderTabViewController(tab, tabs); }));
    window.resize(1280, 800);
    window.show();
    tabs.activateConnection(QUuid::createUuid());

    printHeading(QString("%1 tabs of 10 kB of text each").arg(tabCount));
    measure("Opening a tab", [&] {
        tabs.openTab(TabKind::sql());
        tabs.updatePayload(tabs.activeTab()->id, SQLPayload { QString(10'000, 'x') });
    });
    measure("Scrolling by one tab", [&] {
        QWheelEvent wheel({}, {}, {}, { 0, 120 }, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(bar, &wheel);
    });
    measure("Switching to the next tab", [&] { TabRouter(tabs).selectNextTab(); });
    // Saving starts at most 800 ms after a key, and has the rest of the second.
    measure("Saving all tabs", [&] { saving.saveNow(); }, 200);
    measure("Closing a tab", [&] { tabs.closeActiveTab(); });
}
