#include "app/toolbar/OpenTabPicker.h"

#include "connections/ConnectionManager.h"
#include "tabs/TabsCoordinator.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/overlays/Alerts.h"

namespace {

enum Segment { query, diagram, drift, notebook };

TabKind kindFor(Segment segment, const TabsCoordinator &tabs, bool isMongo)
{
    switch (segment) {
    case query: return tabs.queryKind();
    case diagram: return isMongo ? TabKind::schemaMap() : TabKind::erd();
    case drift: return TabKind::drift();
    case notebook: return TabKind::notebook(QUuid::createUuid());
    }
    Q_UNREACHABLE();
}

}

QWidget *makeOpenTabPicker(const ConnectionManager &connections, TabsCoordinator &tabs)
{
    auto *picker = new SegmentedPicker({ "SQL", "ERD", "Drift", "Notebook" });
    picker->setAccessibleName("Open Tab");
    picker->setMomentary(true);
    for (const auto &[segment, symbolName, toolTip] :
         { std::tuple { query, "terminal.fill", "New Query" },
           { diagram, "point.3.connected.trianglepath.dotted", "Open ERD" },
           { drift, "arrow.triangle.2.circlepath", "Open Drift" },
           { notebook, "book", "New Notebook" } }) {
        picker->setSegmentIcon(segment, symbol(symbolName));
        picker->setSegmentToolTip(segment, toolTip);
    }
    QObject::connect(picker, &SegmentedPicker::picked, picker, [picker, &connections, &tabs](int segment) {
        const bool isMongo = connections.activeEngineAs<DocumentDatabaseEngine>() != nullptr;
        if (segment == drift && isMongo) {
            showAlert(picker, "Drift not available",
                      "Drift v1 supports SQL engines only. MongoDB drift detection is on the roadmap.");
        } else {
            tabs.openTab(kindFor(Segment(segment), tabs, isMongo));
        }
    });
    return picker;
}
