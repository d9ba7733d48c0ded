#include "tablemode/browser/CommitOutcomeSheet.h"

#include "grid/DataGridViewController.h"
#include "model/export/ResultExport.h"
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
                                    .value = wholeText(value),
                                    .state = FilterState::applied });
    }
    return combinedWhereClause(filters, table, type).section(' ', 1);
}

QStringList CommitOutcomeSheet::queries(const PendingChanges &changes, DatabaseType databaseType)
{
    const TableInfo &table = changes.tableInfo();
    const QStringList key = table.primaryKeyInKeyOrder();
    const SQLMutationBuilder builder(databaseType);
    const QString start = "SELECT * FROM " + builder.qualifiedTableName(table.schema, table.name), end = " LIMIT 200";
    QStringList likeChanged, newestFirst, queries;
    for (const QList<ColumnValue> &values : changes.valuesOfSentRows()) {
        const bool isKey = std::ranges::all_of(values, [&](const auto &each) { return key.contains(each.column); });
        likeChanged.append(
            '(' + (isKey ? builder.keyCondition(table, values) : holdsValues(values, table, databaseType)) + ')');
    }
    for (const QString &column : key)
        newestFirst.append(builder.quoteIdentifier(column) + " DESC");
    if (!likeChanged.isEmpty())
        queries.append(start + " WHERE " + likeChanged.join(" OR ") + end);
    if (!newestFirst.isEmpty() || queries.isEmpty())
        queries.append(start + (key.isEmpty() ? "" : " ORDER BY " + newestFirst.join(", ")) + end);
    return queries;
}

CommitOutcomeSheet::CommitOutcomeSheet(const TableInfo &table, const QueryResult &rows, QWidget *parent)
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
    grid->showResult(rows, {});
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
