#pragma once

#include "inspectors/InspectorPopover.h"
#include "inspectors/map/PostGISPopoverContent.h"

class PostGISMapPopover final : public InspectorPopover {
public:
    void show(const PostGISGeometry &geometry, QWidget *view, const QRect &place)
    {
        present(new PostGISPopoverContent(geometry), view, place);
    }
};
