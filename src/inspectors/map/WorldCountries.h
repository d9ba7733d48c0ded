#pragma once

#include "inspectors/map/MapShapes.h"

/// The land of all countries, in degrees, from Natural Earth. It is read at the first call.
/// Land that crosses the date line reaches beyond it, and is there a second time on the other side.
const QList<MapShapes::Rings> &worldCountries();
