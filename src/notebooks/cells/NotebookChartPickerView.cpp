#include "notebooks/cells/NotebookChartPickerView.h"

#include "model/cell/CellResult.h"
#include "ui/Labels.h"
#include "ui/controls/SegmentedPicker.h"

#include <QComboBox>
#include <QPushButton>
#include <QVBoxLayout>

using namespace DesignTokens;

/// A column that the result no longer has stays chosen until the user picks another.
static QComboBox *makeColumnMenu(const QStringList &columns, const QString &chosen)
{
    auto *menu = new QComboBox;
    menu->addItems(columns.contains(chosen) ? columns : columns + QStringList(chosen));
    menu->setCurrentText(chosen);
    return menu;
}

NotebookChartPickerView::NotebookChartPickerView(const CellResult &result, const std::optional<ChartConfig> &current)
{
    // Of columns with one name a chart finds the first.
    QStringList columns = result.columns;
    columns.removeDuplicates();
    QStringList numbers;
    for (const QString &column : std::as_const(columns)) {
        if (holdsNumbers(result, int(result.columns.indexOf(column))))
            numbers << column;
    }
    // A number in front is more often an identifier than an amount.
    const QString proposed = numbers.value(numbers.value(0) == columns.value(0) ? 1 : 0, numbers.value(0));
    const ChartConfig first = current.value_or(ChartConfig { ChartType::bar, columns.value(0), proposed });
    auto *type = new SegmentedPicker({ "Bar", "Line", "Pie" });
    type->setCurrentIndex(int(first.type));
    QComboBox *x = makeColumnMenu(columns, first.xColumn);
    QComboBox *y = makeColumnMenu(numbers, first.yColumn);

    setFocusProxy(type);
    setFixedWidth(260);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(Metric::gap);
    const auto addGroup = [column](const QString &title, QWidget *control) {
        control->setAccessibleName(title);
        column->addWidget(new Label(title, Font::captionSemibold(), Color::secondaryLabel));
        column->addWidget(control);
        column->addSpacing(Metric::gap);
    };
    addGroup("Chart Type", type);
    addGroup("X Axis", x);
    addGroup("Y Axis", y);
    if (numbers.isEmpty())
        column->addWidget(new Label("No column holds numbers", Font::caption(), Color::secondaryLabel));

    auto *apply = new QPushButton("Apply");
    apply->setDefault(true);
    apply->setEnabled(!y->currentText().isEmpty());
    column->addWidget(apply);
    connect(apply, &QPushButton::clicked, this, [=, this] {
        emit applied(ChartConfig { ChartType(type->currentIndex()), x->currentText(), y->currentText() });
    });
    if (!current)
        return;
    auto *remove = new QPushButton("Remove Chart");
    column->addWidget(remove);
    connect(remove, &QPushButton::clicked, this, [this] { emit applied({}); });
}
