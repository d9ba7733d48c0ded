#include "snapshot/views/manager/InventoryViews.h"

#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/Card.h"
#include "ui/feedback/Spinner.h"

#include <QLocale>

using namespace DesignTokens;

QString diskSizeText(qint64 bytes)
{
    return QLocale(QLocale::English).formattedDataSize(bytes, 1, QLocale::DataSizeSIFormat);
}

QWidget *makeLoadingNote()
{
    auto *note = new QWidget;
    QHBoxLayout *row = flushRow(note);
    row->setSpacing(Metric::gap);
    row->addStretch();
    row->addWidget(new Spinner);
    row->addWidget(new Label("Inspecting Brindle-owned local resources…", Font::body(), Color::secondaryLabel));
    row->addStretch();
    return note;
}

QWidget *makeSummaryStrip(const LocalSnapshotResourceInventory &inventory)
{
    auto *strip = new Card(Color::hover, Color::clear);
    auto *row = new QHBoxLayout(strip);
    row->setContentsMargins(12, 12, 12, 12);
    row->setSpacing(24);
    const auto addMetric = [row](const QString &title, const QString &value) {
        QVBoxLayout *metric = flushColumn();
        metric->setSpacing(2);
        metric->addWidget(new Label(value, Font::headline()));
        metric->addWidget(new Label(title, Font::caption(), Color::secondaryLabel));
        row->addLayout(metric);
    };
    addMetric("Snapshots", QString::number(inventory.snapshots.size()));
    addMetric("Known data", inventory.managedDiskBytes() > 0 ? diskSizeText(inventory.managedDiskBytes()) : "—");
    addMetric("Orphans", QString::number(inventory.orphanedResources.size()));
    if (inventory.reclaimableDiskBytes() > 0)
        addMetric("Reclaimable", diskSizeText(inventory.reclaimableDiskBytes()));
    row->addStretch();
    return strip;
}

QWidget *makeNoSnapshotsNote()
{
    auto *note = new QWidget;
    auto *column = new QVBoxLayout(note);
    column->setContentsMargins(0, 24, 0, 24);
    column->setSpacing(Metric::gap);
    for (QWidget *line : QWidgetList { new SymbolView("square.stack.3d.up.slash", Color::secondaryLabel, 24),
                                       new Label("No local snapshots", Font::bodyMedium()),
                                       new Label("Snapshots created with Bring to Local will appear here.",
                                                 Font::caption(), Color::secondaryLabel) })
        column->addWidget(line, 0, Qt::AlignHCenter);
    return note;
}

QWidget *makeOrphanRow(const OrphanLocalSnapshotResource &orphan)
{
    const bool isVolume = orphan.kind == OrphanLocalSnapshotResource::Kind::volume;
    const QString state = orphan.state == LocalSnapshotResourceState::running ? "Running" : "Stopped";
    QVBoxLayout *texts = flushColumn();
    texts->setSpacing(2);
    texts->addWidget(new ElidedLabel(orphan.name, Font::monoSmall()));
    texts->addWidget(new Label(isVolume ? "Brindle snapshot volume" : "Brindle container · " + state, Font::caption(),
                               Color::secondaryLabel));
    if (orphan.cleanupBlockReason)
        texts->addWidget(new Label(*orphan.cleanupBlockReason, Font::caption(), Color::systemOrange));

    auto *view = new QWidget;
    QHBoxLayout *row = flushRow(view);
    row->setSpacing(12);
    row->addWidget(new SymbolView(isVolume ? "externaldrive" : "shippingbox", Color::secondaryLabel, 18));
    row->addLayout(texts, 1);
    if (orphan.diskBytes)
        row->addWidget(new Label(diskSizeText(*orphan.diskBytes), Font::caption(), Color::secondaryLabel));
    return view;
}
