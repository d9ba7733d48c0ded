#include "tablemode/browser/CommitOutcomeSheet.h"

#include "grid/DataGridViewController.h"
#include "tablemode/browser/DataTabCoordinator.h"
#include "tablemode/filter/FilterSQL.h"
#include "ui/controls/WrappingLabel.h"

#include <QPushButton>
#include <QVBoxLayout>

using namespace DesignTokens;

QStringList CommitOutcomeSheet::queries(const PendingChanges &changes, DatabaseType databaseType)
{
    const TableInfo &table = changes.tableInfo();
    const SQLMutationBuilder builder(databaseType);
    const QString start = selectAllStatement(table, databaseType), end = " LIMIT 200";
    QStringList haveKey, areAlike, newestFirst, queries;
    for (const PendingChanges::SentRow &sent : changes.sentRows()) {
        if (!sent.key.isEmpty())
            haveKey.append('(' + builder.keyCondition(table, sent.key) + ')');
        else if (!sent.values.isEmpty())
            areAlike.append('(' + holdsValues(sent.values, table, databaseType) + ')');
    }
    for (const QString &column : table.primaryKeyInKeyOrder())
        newestFirst.append(builder.quoteIdentifier(column) + " DESC");
    if (!haveKey.isEmpty())
        queries.append(start + " WHERE " + haveKey.join(" OR "));
    if (!areAlike.isEmpty())
        queries.append(start + " WHERE " + areAlike.join(" OR ") + end);
    if (!newestFirst.isEmpty() || queries.isEmpty())
        queries.append(start + (newestFirst.isEmpty() ? "" : " ORDER BY " + newestFirst.join(", ")) + end);
    return queries;
}

CommitOutcomeSheet::CommitOutcomeSheet(const PendingChanges::Outcome &outcome, const TableInfo &table,
                                       const QueryResult &rows, QWidget *parent)
    : Sheet("Were the changes saved?", parent)
{
    const auto add = [this](const QString &text) {
        content()->addWidget(new WrappingLabel(text, Font::body(), Color::secondaryLabel));
    };
    const auto list = [&add](const QString &heading, const QList<PendingChanges::SentRow> &rows) {
        QStringList names;
        for (const PendingChanges::SentRow &row : rows)
            names.append(row.name);
        if (!names.isEmpty())
            add(heading + names.join("; "));
    };
    add("Nobody has told what the last commit has saved. By what the table holds now:");
    list("Saved: ", outcome.saved);
    list("Not saved: ", outcome.unsaved);
    list("Only you can tell whether these were saved, as their key is not known: ", outcome.unknown);
    add("First any rows like those that you changed or added, then the last ones:");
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
    const bool isClear = outcome.unknown.isEmpty();
    if (!isClear || !outcome.unsaved.isEmpty())
        offer(outcome.saved.isEmpty() ? "Not Saved: Commit Again" : "Commit the Rest", commitAgain);
    if (!isClear || outcome.unsaved.isEmpty())
        offer("They Were Saved", wereSaved);
}
