#include "ai/chat/answer/AIInlineQueryResultView.h"

#include "ai/chat/answer/ChatText.h"
#include "ai/chat/answer/InlineResultGrid.h"
#include "ai/chat/conversation/ChatMessage.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/chart/NotebookChartView.h"
#include "ui/controls/Card.h"
#include "ui/controls/WrappingLabel.h"

using namespace DesignTokens;

/// PostgreSQL calls "filmcount" what a query calls FilmCount.
static int columnNamed(const QString &name, const QStringList &columns)
{
    if (const qsizetype exact = columns.indexOf(name); exact >= 0)
        return int(exact);
    const auto found = std::ranges::find_if(
        columns, [&name](const QString &column) { return !column.compare(name, Qt::CaseInsensitive); });
    return found == columns.end() ? -1 : int(found - columns.begin());
}

std::optional<ChartConfig> resolveChart(const AIChartSpec &spec, const CellResult &result)
{
    const int x = columnNamed(spec.xColumn, result.columns);
    const int y = columnNamed(spec.yColumn, result.columns);
    if (x < 0 || y < 0 || !holdsNumbers(result, y))
        return std::nullopt;
    return ChartConfig { spec.type, result.columns[x], result.columns[y] };
}

AIInlineQueryResultView::AIInlineQueryResultView(const CellResult &result, const std::optional<AIChartSpec> &chart)
{
    auto *column = flushColumn(this);
    column->setSpacing(Metric::gap);
    if (result.rows->count() == 0) {
        column->addWidget(new Label("No rows returned", Font::body(), Color::secondaryLabel));
    } else {
        auto *card = new Card(Color::controlBackground);
        stackFlush(card, { new InlineResultGrid(result) });
        card->layout()->setContentsMargins(4, 4, 4, 4);
        column->addWidget(card);
    }
    const qsizetype rows = result.rows->count();
    const QString summary = QString("%1%2 %3 · %4 ms")
                                .arg(rows >= mostChatRows ? "first " : "")
                                .arg(std::min<qsizetype>(rows, mostChatRows))
                                .arg(rows == 1 ? "row" : "rows")
                                .arg(result.duration);
    column->addWidget(new Label(summary, Font::footnoteMedium(), Color::secondaryLabel));
    if (const QString warnings = result.counts().warnings.text(); !warnings.isEmpty())
        column->addWidget(new WrappingLabel(warnings, Font::caption(), Color::warning));
    if (!chart)
        return;

    const auto config = resolveChart(*chart, result);
    if (!config || chart->title) {
        auto *line = config ? new ChatText(Font::bodySemibold()) : new ChatText(Font::caption(), Color::error);
        line->setPlain(config ? *chart->title : "The chart columns are missing or contain no numeric values.");
        column->addWidget(line);
    }
    if (config)
        column->addWidget(new NotebookChartView(*config, result));
}
