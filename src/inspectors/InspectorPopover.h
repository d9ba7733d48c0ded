#pragma once

#include "ui/overlays/Popover.h"

#include <QPointer>

/// Shows one content at a time beside a cell. What was shown is given up as soon as it closes: it may be large.
class InspectorPopover {
public:
    InspectorPopover() = default;
    Q_DISABLE_COPY_MOVE(InspectorPopover)
    ~InspectorPopover() { close(); }

    void close();

protected:
    Popover *present(QWidget *content, QWidget *view, const QRect &place);

private:
    QPointer<Popover> m_popover;
};
