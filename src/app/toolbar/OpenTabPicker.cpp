#include "app/toolbar/OpenTabPicker.h"

#include "connections/ConnectionManager.h"
#include "tabs/TabsCoordinator.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/overlays/Alerts.h"

enum Segment { query, diagram, drift, notebook };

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
        if (segment == query)
            tabs.openQueryTab();
        else if (segment == diagram)
            tabs.openTab(isMongo ? TabKind::schemaMap() : TabKind::erd());
        else if (segment == notebook)
            tabs.openTab(TabKind::notebook(QUuid::createUuid()));
        else if (!isMongo)
            tabs.openTab(TabKind::drift());
        else
            showAlert(picker, "Drift not available",
                      "Drift v1 supports SQL engines only. MongoDB drift detection is on the roadmap.");
    });
    return picker;
}
