#pragma once

#include <QSplitter>

class SidePane;
class SidebarContainerViewController;

/// The sidebar, the content and the right column, side by side. It answers Command::toggleSidebar.
class MainSplitViewController final : public QSplitter {
    Q_OBJECT
public:
    MainSplitViewController(SidebarContainerViewController *sidebar, QWidget *content);

    SidePane &rightColumn() const { return *m_rightColumn; }

signals:
    /// 0 while it is collapsed.
    void sidebarWidthChanged(int width);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    SidebarContainerViewController *m_sidebar;
    SidePane *m_leftColumn;
    SidePane *m_rightColumn;
    // Widening opens only what narrowing has closed.
    bool m_schemaAutoCollapsed = false;
    bool m_rightColumnAutoCollapsed = false;
};
