#pragma once

#include "model/connection/Connection.h"

#include <QWidget>

/// A connection at a glance: the logo of its engine, its name, and below that engine and environment, or that it
/// is a snapshot.
class ConnectionSummaryView final : public QWidget {
    Q_OBJECT
public:
    explicit ConnectionSummaryView(const Connection &connection, QWidget *parent = nullptr);

    static constexpr int logoSize = 22;
    /// Where the texts begin, for lines that are set below them.
    static constexpr int textIndent = logoSize + 10;
};
