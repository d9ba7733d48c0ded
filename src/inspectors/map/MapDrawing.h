#pragma once

#include "inspectors/map/MapShapes.h"
#include "inspectors/map/MapViewport.h"

class QPainter;

/// Fills the viewport: the world or a plain ground, a labelled grid, and the shapes.
void drawMap(QPainter &painter, const MapShapes &shapes, const MapViewport &viewport);
