#include "tablemode/browser/CommitOutcomeSheet.h"

#include "grid/DataGridViewController.h"
#include "tablemode/filter/FilterSQL.h"
#include "ui/controls/WrappingLabel.h"

#include <QPushButton>
#include <QVBoxLayout>

using namespace DesignTokens;

static QString holdsValues(const QList<ColumnValue> &values, const TableInfo &table, DatabaseType type)
{
    FilterSet filters;
    for (const auto &[column, value] : values) {
        filters.conditions.append({ .column = column,
                                    .op = value.isNull() ? FilterOperator::isNull : FilterOperator::equals,
                                    .value = value.description(),
                                    .state = FilterState::applied });
    }
    return combinedWhereClause(filters, table, type).section(' ', 1);
}

QString CommitOutcomeSheet::query(const PendingChanges &changes, DatabaseType databaseType)
{
    constexpr int rowLimit = 200;
    const TableInfo &table = changes.tableInfo();
    const SQLMutationBuilder builder(databaseType);
    QStringList order, likeChanged;
    for (const QList<ColumnValue> &values : changes.valuesOfChangedRows())
        likeChanged.append('(' + holdsValues(values, table, databaseType) + ')');
    if (!likeChanged.isEmpty())
        order.append("CASE WHEN " + likeChanged.join(" OR ") + " THEN 0 ELSE 1 END");
    for (const QString &column : table.primaryKeyInKeyOrder())
        order.append(builder.quoteIdentifier(column) + " DESC");
    return "SELECT * FROM " + builder.qualifiedTableName(table.schema, table.name)
        + (order.isEmpty() ? "" : " ORDER BY " + order.join(", ")) + QString(" LIMIT %1").arg(rowLimit);
}

CommitOutcomeSheet::CommitOutcomeSheet(const TableInfo &table, const QueryResult &rows, const QString &query,
                                       QWidget *parent)
    : Sheet("Were the changes saved?", parent)
{
    content()->addWidget(new WrappingLabel(
        "The connection was lost during the last commit. This is what the table holds now: first any rows like those "
        "that you changed or added, then the last ones.",
        Font::body(), Color::secondaryLabel));
    auto *grid = new DataGridViewController;
    grid->setMinimumSize(640, 260);
    grid->setShowsStickyHeader(false);
    grid->setColumnDefinitions(table.columns);
    grid->showResult(rows, query);
    content()->addWidget(grid);

    const auto offer = [this](const QString &text, Answer answer) {
        QPushButton *button = addButton(text);
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, answer] { done(answer); });
        return button;
    };
    offer("Cancel", undecided)->setFocus();
    offer("Not Saved: Commit Again", commitAgain);
    offer("They Were Saved", wereSaved);
}
