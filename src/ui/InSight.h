#pragma once

#include <QEvent>

class QWidget;

/// Sent to those around a hidden view, from the inside out, until it is in sight. Who holds it and cannot show it now
/// ignores the request.
class ShowRequest final : public QEvent {
public:
    static const Type type;

    explicit ShowRequest(const QWidget &view) : QEvent(type), view(view) { }

    const QWidget &view;
};

/// False where that cannot be, as in a tab of a connection that is not open.
bool bringIntoSight(const QWidget &view);
