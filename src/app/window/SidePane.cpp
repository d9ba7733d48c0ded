/*
 * Moves a pane between shut and open by rewriting the splitter's list of sizes, so that the centre
 * pays for what the pane gains. A toggle switches the layout off, runs the slide and ends in
 * settle(), which brings back the layout and the smallest size, while setOpen() goes to settle()
 * directly. A dragged divider arrives in followDivider(), which also remembers the size to open
 * to. All three change the open state through noteOpen().
 */
#include "app/window/SidePane.h"

#include "ui/FocusOrder.h"

#include <QBoxLayout>
#include <QSplitter>

SidePane::SidePane(QSplitter *split, QWidget *centre, Sizes sizes) : m_split(split), m_centre(centre), m_sizes(sizes)
{
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins({});
    // Otherwise the layout would impose the content's minimum size on the pane, which has to pass
    // through every size down to 0.
    column->setSizeConstraint(QLayout::SetNoConstraint);
    split->orientation() == Qt::Horizontal ? setMaximumWidth(sizes.largest) : setMaximumHeight(sizes.largest);
    split->addWidget(this);
    split->setCollapsible(split->indexOf(this), true);
    hide();

    connect(split, &QSplitter::splitterMoved, this, &SidePane::followDivider);
    m_slide.setDuration(200);
    m_slide.setEasingCurve(QEasingCurve::InOutQuad);
    // New key values can make a stopped animation emit this too, and that must not move the
    // divider.
    connect(&m_slide, &QVariantAnimation::valueChanged, this, [this](const QVariant &size) {
        if (m_slide.state() == QAbstractAnimation::Running)
            takeSize(size.toInt());
    });
    connect(&m_slide, &QVariantAnimation::finished, this, &SidePane::settle);
}

int SidePane::currentSize() const { return m_split->sizes().at(m_split->indexOf(const_cast<SidePane *>(this))); }

int SidePane::centreSize() const { return m_split->sizes().at(m_split->indexOf(m_centre)); }

int SidePane::fittingSize() const
{
    // With smallest 200, open 300 and a centre share of 400, a room of 650 gives 250 and a room of
    // 500 gives 200. The room is 0 before the first layout.
    const int room = currentSize() + centreSize();
    return room == 0 ? m_sizes.open : std::clamp(room - m_centreShare, m_sizes.smallest, m_sizes.open);
}

void SidePane::fit()
{
    // A running slide needs no fitting here, as settle() fits the pane when it ends.
    if (m_isOpen && m_slide.state() != QAbstractAnimation::Running)
        takeSize(fittingSize());
}

void SidePane::toggle()
{
    if (!m_makeContent)
        return;
    // Read before anything changes, so that a toggle in mid-slide turns round from where the pane
    // is.
    const int size = currentSize();
    m_slide.stop();
    holdContentSize();
    setSmallestSize(1); // it passes through sizes that it cannot be dragged to
    noteOpen(!m_isOpen);
    takeSize(size);
    if (m_isOpen)
        (m_content->focusWidget() ? m_content->focusWidget() : m_content)->setFocus();
    m_slide.setKeyValues({ { 0, size }, { 1, m_isOpen ? fittingSize() : 0 } });
    m_slide.start();
}

void SidePane::setOpen(bool isOpen)
{
    if (!m_makeContent || isOpen == m_isOpen)
        return;
    // A stopped animation does not emit finished, so settle() has to be called here.
    m_slide.stop();
    noteOpen(isOpen);
    settle();
}

void SidePane::makeContent()
{
    if (!m_content)
        layout()->addWidget(m_content = m_makeContent());
}

/// Until the pane settles, the content slides instead of being squeezed: a terminal's program would see every size.
void SidePane::holdContentSize()
{
    makeContent();
    layout()->setEnabled(false);
    if (m_content->isVisible())
        return;
    m_content->resize(m_split->orientation() == Qt::Horizontal ? QSize(fittingSize(), m_split->height())
                                                               : QSize(m_split->width(), fittingSize()));
}

void SidePane::noteOpen(bool isOpen)
{
    m_isOpen = isOpen;
    if (isOpen) {
        makeContent();
        m_content->show();
        show();
    } else {
        handOverKeyboard(this, [this] { return m_centre; });
    }
    emit openChanged(isOpen);
}

void SidePane::followDivider(int, int divider)
{
    if (!m_content)
        return;
    const int size = currentSize();
    // Divider 2 belongs to the pane at index 2, but a pane at index 0 is moved by divider 1.
    const bool isOwn = divider == std::max(1, m_split->indexOf(this)); // the first pane's lies behind it
    if (size > 0 && isOwn) {
        setOpenSize(size);
        m_centreShare = std::min(m_sizes.centre, centreSize());
    }
    if (m_isOpen != (size > 0)) {
        noteOpen(size > 0);
        m_content->setVisible(m_isOpen);
    }
    emit sizeChanged(size);
}

void SidePane::takeSize(int size)
{
    // The sum stays the same: centre 500 and pane 100 become 300 and 300 for a size of 300.
    QList<int> sizes = m_split->sizes();
    int &centre = sizes[m_split->indexOf(m_centre)];
    // Before the first layout all sizes are 0, which would collapse the centre.
    centre = std::max(1, centre + std::exchange(sizes[m_split->indexOf(this)], size) - size);
    m_split->setSizes(sizes);
    emit sizeChanged(size);
}

void SidePane::settle()
{
    m_content->setVisible(m_isOpen);
    setSmallestSize(m_sizes.smallest);
    takeSize(m_isOpen ? fittingSize() : 0);
    layout()->setEnabled(true);
    // What it missed while it was disabled counts as done, and the window may not have had room for the whole size.
    layout()->invalidate();
    layout()->activate();
}

void SidePane::setSmallestSize(int size)
{
    m_split->orientation() == Qt::Horizontal ? setMinimumWidth(size) : setMinimumHeight(size);
}
