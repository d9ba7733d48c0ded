#pragma once

#include "palette/CommandPaletteController.h"

#include <QAbstractScrollArea>
#include <span>

struct AccessiblePart;

/// The sections of a controller, each under its header. Only the rows in sight cost anything.
class CommandPaletteList final : public QAbstractScrollArea {
    Q_OBJECT
public:
    static constexpr int headerHeight = 26;
    static constexpr int rowHeight = 42;
    /// So many rows can be run by their number.
    static constexpr int numberedRows = 9;

    explicit CommandPaletteList(const CommandPaletteController &controller);

    /// After the controller has ranked anew.
    void reload();
    void showSelection();

signals:
    void clicked(int position);

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    /// A row, or the header of a section.
    struct Line {
        int top;
        std::optional<int> position;
        CommandPaletteCategory category;
    };

    std::span<const Line> linesInSight() const;
    QRect rectOf(const Line &line) const;
    AccessiblePart partAt(int position) const;
    void paintRow(QPainter &painter, const QRect &rect, int position) const;

    const CommandPaletteController &m_controller;
    std::vector<Line> m_lines;
    int m_contentHeight = 0;
};
