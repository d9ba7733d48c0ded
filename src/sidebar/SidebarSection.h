#pragma once

#include "ui/look/DesignTokens.h"

#include <functional>
#include <optional>
#include <vector>

class QMenu;

/// A row that a feature shows in the sidebar. Each of its functions may be left out, and may set the section anew.
struct SidebarItem {
    struct Mark {
        QString symbolName;
        /// For the tool tip and the screen reader.
        QString meaning;
    };

    /// Unique among its siblings. The row stays open and selected for as long as this stays the same.
    QString id;
    QString title;
    Qt::TextElideMode titleElision = Qt::ElideMiddle;
    QString symbolName;
    int symbolSize = 14;
    DesignTokens::DynamicColor tint = DesignTokens::Color::accent;
    /// Small, at the right edge.
    QString detail;
    DesignTokens::DynamicColor detailColor = DesignTokens::Color::tertiaryLabel;
    /// After the detail.
    std::optional<Mark> mark;
    /// For the tool tip: what the detail has no room for.
    QString explanation;
    /// Is never selected. Its title takes the tint.
    bool isLink = false;
    /// Until the user folds it.
    bool isOpenAtFirst = false;
    std::vector<SidebarItem> children;

    /// By a click or Return. The arrow keys pass it by.
    std::function<void()> onOpen;
    /// With this the row can be unfolded while it has no children yet.
    std::function<void()> onUnfold;
    std::function<void(QMenu &)> fillMenu;
};

/// Rows under a title, which are shown with or without a connection.
struct SidebarSection {
    enum class Place { aboveSchema, belowSchema };

    QString title;
    Place place = Place::belowSchema;
    std::vector<SidebarItem> items;
};
