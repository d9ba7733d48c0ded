#include "inspectors/map/PostGISPopoverContent.h"

#include "inspectors/InspectorFooter.h"
#include "inspectors/InspectorTextView.h"
#include "inspectors/ZoomButtons.h"
#include "inspectors/map/MapView.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"
#include "ui/look/DesignTokens.h"
#include "ui/Layouts.h"
#include "ui/controls/CopyButton.h"
#include "ui/feedback/EmptyStateView.h"

#include <QPushButton>

namespace {

QCoro::Task<> showBeginning(QFuture<QString> comingText, InspectorTextView *view)
{
    constexpr qsizetype longest = 10'000;
    const QString text = co_await awaitFor(view, comingText);
    view->setContent({ text.size() > longest ? text.first(longest - 1) + "…" : text });
}

QString referenceSystemNote(std::optional<qint64> srid, bool isGeographic)
{
    const QString name = srid ? "SRID " + QString::number(*srid) : "No SRID";
    return isGeographic ? name : name + ": shown without a map";
}

/// Clear of the popover's round corners.
QWidget *inset(QWidget *map)
{
    constexpr int margin = DesignTokens::Metric::gap;
    auto *frame = new QWidget;
    frame->setContentsMargins(margin, margin, margin, 0);
    stackFlush(frame, { map });
    return frame;
}

}

PostGISPopoverContent::PostGISPopoverContent(const PostGISGeometry &geometry, QWidget *parent) : QWidget(parent)
{
    setFixedSize(560, 420);
    // Writing out every position takes longer than drawing them.
    const QFuture<QString> ewkt = runInBackground([geometry] { return geometry.ewkt(); });
    auto *textView = new InspectorTextView;
    textView->setAccessibleName("Geometry as text");
    launch(showBeginning(ewkt, textView));
    textView->setFixedHeight(76);
    QPushButton *copyButton = new CopyButton("Copy", [ewkt] { return ewkt.result(); });

    MapShapes shapes = MapShapes::of(geometry);
    if (!shapes.bounds()) {
        stackFlush(
            this,
            { new EmptyStateView("map", "Empty geometry", {}), textView, new InspectorFooter({}, { copyButton }) });
        return;
    }
    const QString note = referenceSystemNote(geometry.srid, shapes.isGeographic);
    auto *map = new MapView(std::move(shapes));
    stackFlush(this, { inset(map), textView, new InspectorFooter(note, { ZoomButtons::of(map), copyButton }) });
}
