#pragma once

#include "model/result/PostGISGeometry.h"

#include <QWidget>

/// A map of the geometry over its text.
class PostGISPopoverContent final : public QWidget {
    Q_OBJECT
public:
    explicit PostGISPopoverContent(const PostGISGeometry &geometry, QWidget *parent = nullptr);
};
