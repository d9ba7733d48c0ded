#pragma once

#include "ui/look/BNThemedView.h"

#include <QHash>
#include <QUuid>

class QToolButton;
class TabCellView;
class TabsCoordinator;

/// Mirrors the tabs of the active connection and hands clicks to the coordinator. Tabs that do not fit scroll.
class TabBarView final : public BNThemedView {
    Q_OBJECT
public:
    explicit TabBarView(TabsCoordinator &tabs, QWidget *parent = nullptr);

protected:
    void resizeEvent(QResizeEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;

private:
    void refresh();
    TabCellView *makeCell(QUuid tabId);
    void layOutCells();
    void revealActiveTab();
    void scrollTo(int offset);

    TabsCoordinator &m_tabs;
    /// Cuts off the strip, which holds all cells and moves as a whole.
    QWidget *m_viewport;
    QWidget *m_strip;
    /// Lie over the ends of the strip while it goes on there.
    QWidget *m_moreAtLeft;
    QWidget *m_moreAtRight;
    QToolButton *m_plusButton;
    QHash<QUuid, TabCellView *> m_cells;
    std::optional<QUuid> m_activeTabId;
};
