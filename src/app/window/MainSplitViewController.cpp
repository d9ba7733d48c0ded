#include "app/window/MainSplitViewController.h"

#include "app/window/SidePane.h"
#include "sidebar/SidebarContainerViewController.h"
#include "ui/Commands.h"

static constexpr SidePane::Sizes leftSizes { .smallest = 240, .largest = 360, .open = 260 };
static constexpr SidePane::Sizes rightSizes { .smallest = 280, .largest = 400, .open = 360, .centre = 560 };
// Only a window manager that overrides the smallest size of the window gets below these.
static constexpr int narrowestWithRightColumn = 900;
static constexpr int narrowestWithSchema = 700;

MainSplitViewController::MainSplitViewController(SidebarContainerViewController *sidebar, QWidget *content)
    : m_sidebar(sidebar),
      m_leftColumn(new SidePane(this, content, leftSizes))
{
    sidebar->setParent(m_leftColumn); // now, so that the Tab key comes to it before the content
    // With any more, it would lie over the right column in a small window.
    content->setMinimumWidth(narrowestWithRightColumn - leftSizes.smallest - rightSizes.smallest - 2 * handleWidth());
    addWidget(content);
    setCollapsible(1, false);
    setStretchFactor(1, 1);
    m_rightColumn = new SidePane(this, content, rightSizes);

    m_leftColumn->setContentMaker([sidebar] { return sidebar; });
    m_leftColumn->setOpen(true);
    connect(m_leftColumn, &SidePane::sizeChanged, this, &MainSplitViewController::sidebarWidthChanged);
    handleCommand(this, Command::toggleSidebar, [this] { m_leftColumn->toggle(); });
}

void MainSplitViewController::resizeEvent(QResizeEvent *event)
{
    QSplitter::resizeEvent(event);
    if (width() < narrowestWithRightColumn && m_rightColumn->isOpen()) {
        m_rightColumnAutoCollapsed = true;
        m_rightColumn->setOpen(false);
    } else if (width() >= narrowestWithRightColumn && std::exchange(m_rightColumnAutoCollapsed, false)) {
        m_rightColumn->setOpen(true);
    }
    m_rightColumn->fit();
    if (const bool isNarrow = width() < narrowestWithSchema; std::exchange(m_schemaAutoCollapsed, isNarrow) != isNarrow)
        isNarrow ? m_sidebar->collapseSchemaPanel() : m_sidebar->expandSchemaPanel();
    emit sidebarWidthChanged(m_leftColumn->currentSize());
}
