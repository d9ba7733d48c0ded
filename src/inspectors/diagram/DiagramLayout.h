#pragma once

#include "inspectors/diagram/Diagram.h"

#include <QRectF>

/// A place for each box, none overlapping. Tables that keys connect stand together in columns, the referenced ones to
/// the left; tables without any stand below.
QList<QRectF> layOutDiagram(const QList<QSizeF> &boxSizes, const QList<Diagram::Link> &links);
