#include "app/window/MainSplitViewController.h"

#include "sidebar/SidebarContainerViewController.h"
#include "ui/Commands.h"

#include <QApplication>

static constexpr int narrowestSidebar = 240;
static constexpr int widestSidebar = 360;
static constexpr int narrowestContent = 400;
/// Only a window manager that overrides the smallest size of the window gets below this.
static constexpr int narrowestWithSchema = 700;

MainSplitViewController::MainSplitViewController(SidebarContainerViewController *sidebar, QWidget *content)
    : m_sidebar(sidebar)
{
    sidebar->setMinimumWidth(narrowestSidebar);
    sidebar->setMaximumWidth(widestSidebar);
    content->setMinimumWidth(narrowestContent);
    addWidget(sidebar);
    addWidget(content);
    setCollapsible(1, false);
    setStretchFactor(1, 1);
    setSizes({ m_openWidth, narrowestContent });
    connect(this, &QSplitter::splitterMoved, this, [this] { emit sidebarWidthChanged(sidebarWidth()); });

    m_slide.setDuration(200);
    m_slide.setEasingCurve(QEasingCurve::InOutQuad);
    connect(&m_slide, &QVariantAnimation::valueChanged, this,
            [this](const QVariant &width) { setSidebarWidth(width.toInt()); });
    connect(&m_slide, &QVariantAnimation::finished, this, [this] { m_sidebar->setMinimumWidth(narrowestSidebar); });
    handleCommand(this, Command::toggleSidebar, [this] { toggleSidebar(); });
}

void MainSplitViewController::resizeEvent(QResizeEvent *event)
{
    QSplitter::resizeEvent(event);
    if (const bool isNarrow = width() < narrowestWithSchema; std::exchange(m_schemaAutoCollapsed, isNarrow) != isNarrow)
        isNarrow ? m_sidebar->collapseSchemaPanel() : m_sidebar->expandSchemaPanel();
    emit sidebarWidthChanged(sidebarWidth());
}

void MainSplitViewController::toggleSidebar()
{
    const int width = sidebarWidth();
    const bool isSliding = m_slide.state() == QAbstractAnimation::Running;
    const bool closes = (isSliding ? m_slide.endValue().toInt() : width) > 0;
    if (closes && !isSliding)
        m_openWidth = width;
    if (closes && m_sidebar->isAncestorOf(QApplication::focusWidget()))
        widget(1)->setFocus();

    m_slide.stop();
    m_sidebar->setMinimumWidth(1); // it passes through widths that it cannot be dragged to
    m_slide.setKeyValues({ { 0, width }, { 1, closes ? 0 : m_openWidth } });
    m_slide.start();
}

void MainSplitViewController::setSidebarWidth(int width)
{
    setSizes({ width, this->width() - handleWidth() - width });
    emit sidebarWidthChanged(width);
}
