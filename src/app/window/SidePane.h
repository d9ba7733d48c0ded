#pragma once

#include <QVariantAnimation>
#include <QWidget>
#include <functional>

class QSplitter;

/// A pane at the edge of a splitter that slides open and shut, at the cost of the splitter's centre. Its content is
/// made when it first opens, and hidden while it is shut.
class SidePane final : public QWidget {
    Q_OBJECT
public:
    /// Along the splitter.
    struct Sizes {
        int smallest;
        int largest;
        int open;
        /// Of the centre: while it has less, the pane gives way.
        int centre = 0;
    };

    /// Appends itself to `split`, shut. `centre` is, or is about to be, another child of it.
    SidePane(QSplitter *split, QWidget *centre, Sizes sizes);

    /// Without this the pane never opens.
    void setContentMaker(std::function<QWidget *()> makeContent) { m_makeContent = std::move(makeContent); }
    /// Null until the pane has been open.
    QWidget *content() const { return m_content; }

    /// While it slides, what it is going to be.
    bool isOpen() const { return m_isOpen; }
    /// Slides, and gives the content the keyboard when it opens.
    void toggle();
    /// At once. Opening leaves the keyboard where it is.
    void setOpen(bool isOpen);
    /// For a splitter that has another size.
    void fit();

    /// The size that it had when it was last open, and that it opens to.
    int openSize() const { return m_sizes.open; }
    void setOpenSize(int size) { m_sizes.open = std::clamp(size, m_sizes.smallest, m_sizes.largest); }
    /// 0 while it is shut.
    int currentSize() const;

signals:
    /// Also when the user drags the divider all the way.
    void openChanged(bool isOpen);
    void sizeChanged(int size);

private:
    int centreSize() const;
    int fittingSize() const;
    void makeContent();
    void holdContentSize();
    void noteOpen(bool isOpen);
    void followDivider(int position, int divider);
    void takeSize(int size);
    void settle();
    void setSmallestSize(int size);

    QSplitter *m_split;
    QWidget *m_centre;
    Sizes m_sizes;
    /// Less than the usual one once the user has widened the pane at its cost.
    int m_centreShare = m_sizes.centre;
    std::function<QWidget *()> m_makeContent;
    QWidget *m_content = nullptr;
    bool m_isOpen = false;
    QVariantAnimation m_slide;
};
