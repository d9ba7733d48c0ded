#pragma once

#include "notebooks/document/NotebookDocument.h"

#include <QScrollArea>
#include <functional>

class NotebookCellView;
class QAbstractButton;

/// The scrolling column of a notebook's cells. A cell's view is made when it first comes into sight, and then stays with
/// all that the user has done in it; until then its height is a guess.
class CellColumn final : public QScrollArea {
    Q_OBJECT
public:
    using ViewMaker = std::function<NotebookCellView *(const QString &cellId)>;

    explicit CellColumn(ViewMaker makeView);

    /// Only their order counts, and which are new or gone.
    void setCells(const QList<NotebookCell> &cells);

    /// Null while it has not been in sight.
    NotebookCellView *viewOf(const QString &cellId) const;
    QList<NotebookCellView *> views() const;

    /// Scrolls to the cell, which must exist.
    NotebookCellView &reveal(const QString &cellId);
    /// Scrolls as little as it must.
    void revealPlace(const QWidget *widget, const QRect &place);

signals:
    /// Below the cell; without an id at the end. A menu belongs under the button.
    void insertRequested(const std::optional<QString> &cellId, QWidget *button);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    struct Slot {
        QString cellId;
        int height = 0;
        int top = 0;
        NotebookCellView *view = nullptr;
        QAbstractButton *insertButton = nullptr;
    };

    qsizetype indexOf(const QString &cellId) const;
    int cellWidth() const;
    /// Makes the view if need be, and gives the room that it takes with the gap below it.
    int measure(qsizetype index);
    void measureAround(qsizetype anchor, int anchorTop);
    void place();
    void arrange();

    ViewMaker m_makeView;
    QList<Slot> m_slots;
    QAbstractButton *m_addButton;
    bool m_isArranging = false;
};
