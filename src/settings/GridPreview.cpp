#include "settings/GridPreview.h"

#include "grid/table/CellText.h"
#include "ui/TextRun.h"

#include <QPainter>

using namespace DesignTokens;

GridPreview::GridPreview()
{
    const auto follow = [this] {
        setFixedHeight(3 * GridSettings().rowHeight());
        update();
    };
    follow();
    connect(&settings(), &Settings::changed, this, follow);
}

void GridPreview::paintEvent(QPaintEvent *)
{
    const GridSettings shown;
    QPainter painter(this);
    QRect row(0, 0, width(), shown.rowHeight());
    const auto drawRow = [&](const QFont &font, const std::array<CellText, 4> &cells) {
        const std::array edges { 0, 60, 180, 260, width() };
        for (size_t column = 0; column < cells.size(); ++column) {
            QRect room(edges[column] + 6, row.top(), edges[column + 1] - edges[column] - 12, row.height());
            drawRun(painter, room, cells[column].text, font, cells[column].color);
        }
        row.translate(0, row.height());
    };
    const auto truth = [&shown](bool value) { return CellText::of(DatabaseValue::boolean(value), shown); };

    painter.fillRect(0, row.bottom(), width(), 1, Color::separator);
    drawRow(Font::system(shown.fontSize, QFont::DemiBold), { { { "id" }, { "name" }, { "active" }, { "note" } } });
    const QFont font = Font::monospaced(shown.fontSize);
    drawRow(font, { { { "1" }, { "Alice" }, truth(true), { "Hello world" } } });
    if (shown.alternatesRows)
        painter.fillRect(row, Color::alternatingRow);
    drawRow(font, { { { "2" }, { "Bob" }, truth(false), CellText::of(DatabaseValue(), shown) } });
}
