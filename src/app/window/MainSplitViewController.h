#pragma once

#include <QSplitter>
#include <QVariantAnimation>

class SidebarContainerViewController;

/// The sidebar beside the content. It answers Command::toggleSidebar.
class MainSplitViewController final : public QSplitter {
    Q_OBJECT
public:
    MainSplitViewController(SidebarContainerViewController *sidebar, QWidget *content);

signals:
    /// 0 while it is collapsed.
    void sidebarWidthChanged(int width);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void toggleSidebar();
    void setSidebarWidth(int width);
    int sidebarWidth() const { return sizes().first(); }

    SidebarContainerViewController *m_sidebar;
    bool m_schemaAutoCollapsed = false;
    int m_openWidth = 260;
    QVariantAnimation m_slide;
};
