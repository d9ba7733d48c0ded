/*
 * Keeps the changes to a table's loaded rows beside those rows, writes them as SQL statements and
 * merges the result of a commit back in. An added row's place in m_insertedRows is its row number
 * less loadedRowCount(). send freezes a copy of the whole object in m_sent, and what is asked
 * about the commit compares that copy with the live edits, which may have moved on since.
 * Questions about sent rows therefore need a send before them. Once the commit is noted as saved,
 * rows are numbered anew; after a refusal they keep their numbers.
 */
#include "model/editing/PendingChanges.h"

#include "model/editing/StoredValue.h"
#include "model/result/AlteredTable.h"

#include <ranges>

/// The changes as they were when they were sent, and what the server has made of them.
struct PendingChanges::Sent {
    PendingChanges changes;
    // By row number as it was when sent. The entry of a deletion is null, because its statement
    // reads nothing back. The others are shared with the statements, so an answer that is put
    // there later is seen here too.
    std::map<qsizetype, std::shared_ptr<const StoredRow>> storedRows {};
    // Row numbers again, filled by noteUnsaved. Rows that are not in here count as saved once
    // noteSaved runs.
    std::set<qsizetype> unsaved {};

    /// Null while it is not known.
    std::shared_ptr<const QueryResult> storedRow(qsizetype row) const
    {
        // Null has three causes: the row was not sent, it was sent for deletion, or no answer has
        // come. An answer without rows is something else: the row was looked for and not seen.
        const auto found = storedRows.find(row);
        const auto answer = found != storedRows.end() && found->second ? found->second->answer.load() : nullptr;
        return answer ? std::make_shared<const QueryResult>(underColumns(changes.columns(), *answer)) : nullptr;
    }
    /// Whether the table does not show it, now that they are saved.
    bool isGone(qsizetype row) const
    {
        const auto stored = storedRow(row);
        return !unsaved.contains(row) && (changes.isRowDeleted(row) || (stored && stored->rows->count() == 0));
    }
    /// Such a row lies behind those of the table.
    bool isStillToBeAdded(qsizetype row) const
    {
        // Rows from changes.rowCount() on were added after the commit was sent, so the frozen copy
        // does not know them.
        return row >= changes.rowCount() || (changes.isRowInserted(row) && unsaved.contains(row));
    }
};

/// A part of a key would find other rows too.
static QList<int> wholeKeyColumns(const TableInfo &table, const QueryResult &loaded)
{
    QList<int> columns;
    for (const QString &name : table.primaryKeyColumns()) {
        const auto column = loaded.columnIndex(name);
        if (!column)
            return {};
        columns.append(*column);
    }
    // In the order of the grid, not of the key: a key (b, a) over the loaded columns a, b gives 0,
    // 1. Lists of key values are built in this same order, and isSaved compares them part by part.
    std::ranges::sort(columns);
    return columns;
}

// Members are initialized in the order of their declaration, so m_primaryKeyColumns must stay
// declared after m_tableInfo and m_loaded, from which it is computed.
PendingChanges::PendingChanges(TableInfo tableInfo, QueryResult loaded, DatabaseType databaseType, bool allowsWrites)
    : m_tableInfo(std::move(tableInfo)),
      m_loaded(std::move(loaded)),
      m_sqlBuilder(databaseType),
      m_allowsWrites(allowsWrites),
      m_primaryKeyColumns(wholeKeyColumns(m_tableInfo, m_loaded))
{
}

std::optional<QString> PendingChanges::whyNotEditable(qsizetype row) const
{
    // The order of these tests matters. An added row that is marked for deletion is refused here,
    // before the next test would let it pass. Other added rows pass before the test for read-only,
    // so those begun earlier can still be edited after writes were forbidden.
    if (isRowDeleted(row))
        return "This row is marked for deletion.";
    if (isRowInserted(row))
        return std::nullopt;
    if (!m_allowsWrites)
        return "This connection is read-only.";
    if (m_tableInfo.isView())
        return "The rows of a view cannot be changed.";
    if (m_primaryKeyColumns.isEmpty())
        return m_tableInfo.primaryKeyColumns().isEmpty()
            ? "This table has no primary key, so its rows cannot be changed here."
            : "Not all columns of the primary key are loaded, so these rows cannot be changed.";
    // Must come before the next test, which reads the cells of the row.
    if (row < 0 || row >= loadedRowCount())
        return "This row is not loaded.";
    if (std::ranges::any_of(m_primaryKeyColumns, [&](int column) { return m_loaded.rows->isNull(row, column); }))
        return "The primary key of this row is NULL or not known yet, so the row cannot be told from others.";
    return std::nullopt;
}

static QString excerptOf(const DatabaseValue &value)
{
    constexpr int mostCharacters = 40;
    // Line breaks and runs of spaces become single spaces before the text is measured, so it stays
    // on one line. 41 characters then become the first 40 and an ellipsis.
    const QString text = value.description().simplified();
    return text.size() > mostCharacters ? text.left(mostCharacters) + "…" : text;
}

QString PendingChanges::rowName(qsizetype row) const
{
    QStringList parts;
    for (const int column : m_primaryKeyColumns) {
        const DatabaseValue part
            = isRowInserted(row) ? value(row, column).value_or(DatabaseValue()) : m_loaded.value(row, column);
        if (part.isNull())
            continue;
        parts.append(columns()[column].name + " = " + excerptOf(part));
    }
    return parts.join(", ");
}

std::optional<DatabaseValue> PendingChanges::value(qsizetype row, int column) const
{
    if (row < 0 || row >= rowCount() || column < 0 || column >= columns().size())
        return std::nullopt;
    if (const DatabaseValue *edited = edit(row, column))
        return *edited;
    // An untouched cell of an added row reads as NULL here, though the database may put a default
    // there. isLeftAlone tells it from a NULL that was entered.
    return isRowInserted(row) ? DatabaseValue::null() : m_loaded.value(row, column);
}

bool PendingChanges::takesDefault(qsizetype row, int column) const
{
    const ColumnDefinition *definition
        = isLeftAlone(row, column) ? m_tableInfo.column(columns()[column].name) : nullptr;
    return definition && (definition->defaultValue || definition->valueClause || definition->generation);
}

bool PendingChanges::isCellModified(qsizetype row, int column) const { return isRowInserted(row) || edit(row, column); }

qsizetype PendingChanges::changeCount() const
{
    // An added row counts once, whatever it holds and even if it is marked for deletion, which is
    // why the next loop passes over it. One added row with three values and two edited cells in a
    // loaded row make 3 changes here, but 5 in valueCount.
    qsizetype count = m_insertedRows.size();
    for (const auto &[row, turn] : m_deletedRows)
        count += isRowInserted(row) ? 0 : 1;
    for (const auto &[row, edits] : m_editedRows)
        count += std::ssize(edits.values);
    return count;
}

qsizetype PendingChanges::valueCount() const
{
    qsizetype count = 0;
    for (const RowEdits &added : m_insertedRows)
        count += std::ssize(added.values);
    for (const auto &[row, edits] : m_editedRows)
        count += std::ssize(edits.values);
    return count;
}

bool PendingChanges::setValue(qsizetype row, int column, DatabaseValue value)
{
    if (column < 0 || column >= columns().size() || !canEditRow(row))
        return false;
    const bool isInserted = isRowInserted(row);
    const ColumnDefinition *definition = m_tableInfo.column(columns()[column].name);
    // For a loaded row this creates an entry if there was none. It is removed again at the end if
    // no edit stays, so that changedRows does not find a row without values.
    RowEdits &edits = isInserted ? m_insertedRows[row - loadedRowCount()] : m_editedRows[row];
    // A row that refers to another one comes after that, even if it was begun before.
    if (edits.values.empty() || m_tableInfo.foreignKey(columns()[column].name))
        edits.turn = ++m_latestTurn;
    // NULL in an added row's NOT NULL column means that the cell is left alone, so the column is
    // not named in the INSERT. Where NULL is allowed, or the column is not known, it is kept as a
    // value. In a loaded row the loaded value is what takes an edit back.
    const bool isLeftAlone
        = isInserted ? value.isNull() && definition && !definition->isNullable : value == m_loaded.value(row, column);
    if (isLeftAlone) {
        edits.values.erase(column);
        // Without its edit the cell is no longer exempt, so isCompared looks at it again once it
        // is edited anew.
        m_overtakenCells.erase({ row, column });
    } else
        edits.values[column] = std::move(value);
    if (!isInserted && edits.values.empty())
        m_editedRows.erase(row);
    return true;
}

std::optional<qsizetype> PendingChanges::addRow()
{
    if (!canAddRows())
        return std::nullopt;
    m_insertedRows.append({ .turn = ++m_latestTurn });
    return rowCount() - 1;
}

void PendingChanges::deleteRows(const QList<qsizetype> &rows)
{
    // From the last to the first, because removing an added row moves those after it, of which none may be marked.
    int turn = m_latestTurn += int(rows.size());
    // The set drops duplicates and gives the highest row first, while the turns were reserved in
    // one go and are handed out downwards. After turn 4, marking rows 2, 5 and 7 gives them the
    // turns 5, 6 and 7.
    for (const qsizetype row : std::set<qsizetype, std::greater<>>(rows.begin(), rows.end())) {
        // The frozen copy knows rows by their numbers, so a sent one may not be taken out of the
        // list while the commit runs.
        const bool isSent = m_sent && row < m_sent->changes.rowCount();
        // m_deletedRows is sorted downwards, so its first entry is the highest marked row. If
        // added row 11 holds values and row 10 is empty, deleting both marks 11 first, and then 10
        // is marked too instead of removed, as 11 would otherwise slip to 10 and lose its mark.
        const bool isBeforeMarked = !m_deletedRows.empty() && m_deletedRows.begin()->first > row;
        const bool isEmpty = isRowInserted(row) && m_insertedRows[row - loadedRowCount()].values.empty();
        if (isEmpty && !isSent && !isBeforeMarked) {
            m_insertedRows.removeAt(row - loadedRowCount());
        } else if (canEditRow(row)) {
            m_deletedRows[row] = turn--;
            // Only a loaded row loses its edits here. The values of an added one are in
            // m_insertedRows and are back after undeleteRow.
            m_editedRows.erase(row);
        }
    }
}

void PendingChanges::undeleteRow(qsizetype row)
{
    // The deletion is part of the commit under way. If that succeeds, noteSaved drops the row, so
    // taking the mark away now would promise what cannot be kept.
    const bool isTooLate = m_sent && m_sent->changes.isRowDeleted(row);
    if (!isTooLate)
        m_deletedRows.erase(row);
}

void PendingChanges::clear()
{
    m_editedRows.clear();
    m_insertedRows.clear();
    m_deletedRows.clear();
    m_sent.reset();
}

QList<qsizetype> PendingChanges::changedRows() const
{
    QList<qsizetype> rows;
    for (const auto &[row, turn] : m_deletedRows) {
        // noteRefused marks the first key column of a row that is no longer in the table, and
        // nothing is left to delete then. A loaded row can only be marked for deletion when there
        // is a key, so first() has an element here.
        const bool isGone = !isRowInserted(row) && m_overtakenCells.contains({ row, m_primaryKeyColumns.first() });
        if (!isRowInserted(row) && !isGone)
            rows.append(row);
    }
    for (const auto &[row, edits] : m_editedRows)
        rows.append(row);
    for (qsizetype row = loadedRowCount(); row < rowCount(); ++row) {
        if (!isRowDeleted(row))
            rows.append(row);
    }
    return rows;
}

QList<TransactionStatement> PendingChanges::buildStatements() const
{
    QList<TransactionStatement> statements;
    for (const qsizetype row : changedRows())
        statements.append(statementFor(row));
    return statements;
}

TransactionStatement PendingChanges::statementFor(qsizetype row) const
{
    if (isRowInserted(row)) {
        const RowEdits &edits = m_insertedRows[row - loadedRowCount()];
        const QList<ColumnValue> values = named(edits);
        // Without a typed key the added rows are counted from 1: with 10 loaded rows, row 11 is
        // called "New row 2".
        const QString key = rowName(row);
        // No count is expected here: a trigger may put the row into another table.
        return { .sql = m_sqlBuilder.insertStatement(m_tableInfo, values),
                 .rowName = "New row " + (key.isEmpty() ? QString::number(row - loadedRowCount() + 1) : key),
                 .storedRow = std::make_shared<StoredRow>(m_sqlBuilder.addedRowQuery(m_tableInfo, values)),
                 .turn = edits.turn };
    }
    // Both statements below find the row by its whole loaded key, so exactly one row must be hit.
    TransactionStatement statement { .expectedRowCount = 1,
                                     .shownCells = shownCells(row),
                                     .rowName = "Row " + rowName(row) };
    if (isRowDeleted(row)) {
        statement.sql = m_sqlBuilder.deleteStatement(m_tableInfo, keyValues(row));
        statement.turn = m_deletedRows.at(row);
    } else {
        const RowEdits &edits = m_editedRows.at(row);
        statement.sql = m_sqlBuilder.updateStatement(m_tableInfo, named(edits), keyValues(row));
        // The row is read back under the key that it has after the update. If id 5 was edited to
        // 9, the UPDATE looks for 5 and this query for 9.
        statement.storedRow
            = std::make_shared<StoredRow>(m_sqlBuilder.storedRowQuery(m_tableInfo, editedKeyValues(row)));
        statement.turn = edits.turn;
    }
    return statement;
}

ShownCells PendingChanges::shownCells(qsizetype row) const
{
    // Longer values are compared by a digest where the builder has one for the column, so that
    // they need not be read in full. The length is in bytes for binary data, else in characters of
    // the description.
    constexpr qsizetype longestText = 10'000;
    const auto size = [](const DatabaseValue &value) {
        return value.kind() == DatabaseValue::Kind::data ? value.asData().size() : value.description().size();
    };
    ShownCells shown;
    QStringList terms;
    for (int column = 0; column < columns().size(); ++column) {
        const DatabaseValue *next = edit(row, column);
        if (!isCompared(row, column))
            continue;
        const DatabaseValue value = m_loaded.value(row, column);
        const ColumnDefinition *definition = m_tableInfo.column(columns()[column].name);
        const QString digest = definition && size(value) > longestText ? m_sqlBuilder.digest(*definition) : QString();
        // The values kept for the comparison must take the same form as what the query reads:
        // digests where it reads a digest, plain values elsewhere. NULL stays NULL in both.
        const auto asRead = [&](const DatabaseValue &each) {
            return digest.isEmpty() || each.isNull() ? each : m_sqlBuilder.digestOf(each);
        };
        const QString name = m_sqlBuilder.quoteIdentifier(columns()[column].name);
        terms.append(digest.isEmpty() ? name : digest + " AS " + name);
        // What the cell was shown to hold, then what it is to hold. Without an edit both are the
        // same. The cells stand in the order of the terms in the query.
        shown.cells.append({ asRead(value), asRead(next ? *next : value) });
    }
    shown.query = m_sqlBuilder.lockingQuery(m_tableInfo, terms, keyValues(row), isRowDeleted(row));
    return shown;
}

bool PendingChanges::isCompared(qsizetype row, int column) const
{
    // Another row may have got the key since.
    const auto reusesNumbers = [this](int part) { return m_tableInfo.column(columns()[part].name)->reusesNumbers; };
    // A deletion takes the whole row away, so all of its cells count. An update normally looks
    // only at the cells that it changes, but at all of them if a key column may give a number
    // twice.
    const bool isOfWholeRow = isRowDeleted(row) || std::ranges::any_of(m_primaryKeyColumns, reusesNumbers);
    return (edit(row, column) || isOfWholeRow) && !m_overtakenCells.contains({ row, column });
}

QList<TransactionStatement> PendingChanges::send()
{
    // Ends an earlier commit. It also leaves m_sent null, so the copy taken below does not hold on
    // to an older copy in turn.
    noteRefused();
    const QList<TransactionStatement> statements = buildStatements();
    Sent sent { *this };
    // buildStatements makes one statement for each of changedRows(), in that order, so a running
    // number pairs them. Nothing may change the edits between the two calls.
    for (qsizetype number = 0; const qsizetype row : changedRows())
        sent.storedRows[row] = statements[number++].storedRow;
    m_sent = std::make_shared<const Sent>(std::move(sent));
    return statements;
}

QList<PendingChanges::SentRow> PendingChanges::sentRows() const
{
    QList<SentRow> rows;
    const PendingChanges &before = m_sent->changes;
    for (const qsizetype row : before.changedRows()) {
        SentRow sent { row, before.statementFor(row).rowName };
        const auto stored = m_sent->storedRow(row);
        const bool isTold = stored && stored->rows->count() > 0;
        const auto isLeftAlone = [&](int column) { return before.isLeftAlone(row, column); };
        // The server's answer comes first, as it may hold a generated key. Without one the typed
        // or loaded key serves, but only if no part was left to the database: an added row with a
        // generated id and no answer keeps an empty key, and outcome lists it as unknown.
        if (isTold || std::ranges::none_of(m_primaryKeyColumns, isLeftAlone)) {
            for (const int column : m_primaryKeyColumns)
                sent.key.append(
                    { columns()[column].name, isTold ? stored->value(0, column) : *before.value(row, column) });
        }
        if (isRowInserted(row))
            sent.values = before.named(before.m_insertedRows[row - loadedRowCount()]);
        if (const auto &asked = m_sent->storedRows.at(row))
            sent.isNew = asked->isNew;
        rows.append(sent);
    }
    return rows;
}

std::optional<bool> PendingChanges::isSaved(const SentRow &sent, const QueryResult &current) const
{
    if (sent.key.isEmpty())
        return std::nullopt;
    // The server may write a value otherwise than it was typed, so a cell also counts as equal if
    // isStoredAs accepts it for the column.
    const auto holds = [&](qsizetype place, int column, const DatabaseValue &value) {
        const ColumnDefinition *definition = m_tableInfo.column(columns()[column].name);
        const DatabaseValue now = current.value(place, column);
        return now == value || (definition && isStoredAs(now, value, *definition, current.rows->format(column)));
    };
    qsizetype place = 0;
    // Takes place by reference, so the loop below moves it on. If it reaches the row count, no row
    // has the key.
    const auto hasKey = [&] {
        return std::ranges::equal(m_primaryKeyColumns, sent.key, [&](int column, const ColumnValue &part) {
            return holds(place, column, part.value);
        });
    };
    while (place < current.rows->count() && !hasKey())
        ++place;
    const bool isThere = place < current.rows->count();
    const PendingChanges &before = m_sent->changes;
    // A deletion is saved if its key is not found, and not saved if it is. An edited or added row
    // whose key is not found is not saved. One that is found still needs its cells compared.
    if (!isThere || before.isRowDeleted(sent.row))
        return isThere != before.isRowDeleted(sent.row);

    const auto stored = m_sent->storedRow(sent.row);
    for (int column = 0; column < columns().size(); ++column) {
        const DatabaseValue *typed = before.edit(sent.row, column);
        if (!typed || holds(place, column, stored && stored->rows->count() > 0 ? stored->value(0, column) : *typed))
            continue;
        // Sent again, an edit looks by itself what others have made of the cell, and a key that was typed is refused. But
        // one that the server has given is not sent.
        const auto isLeftAlone = [&](int part) { return before.isLeftAlone(sent.row, part); };
        return std::ranges::any_of(m_primaryKeyColumns, isLeftAlone) ? std::nullopt : std::optional(false);
    }
    // All typed cells hold what was sent or what the server said it had made of them.
    return true;
}

PendingChanges::Outcome PendingChanges::outcome(const QueryResult &found) const
{
    const QueryResult current = underColumns(columns(), found);
    Outcome outcome;
    for (const SentRow &sent : sentRows()) {
        const std::optional<bool> isSaved = this->isSaved(sent, current);
        (!isSaved ? outcome.unknown : *isSaved ? outcome.saved : outcome.unsaved).append(sent);
    }
    return outcome;
}

QList<PendingChanges::SentRow> PendingChanges::lostRows() const
{
    QList<SentRow> rows = sentRows();
    rows.removeIf([this](const SentRow &sent) {
        const auto stored = m_sent->storedRow(sent.row);
        // An answer that counts no row leaves the row lost just as a missing answer does. Without
        // an answer, rows are passed over if no key is loaded, since there would be nothing to
        // tell them by.
        const bool isTold = stored ? stored->rowCount > 0 : m_primaryKeyColumns.isEmpty();
        // sentRows fills these values for added rows only, so this also drops edits and deletions,
        // and added rows into which nothing was typed.
        return isTold || sent.values.isEmpty();
    });
    return rows;
}

void PendingChanges::noteFound(const SentRow &lost, const std::optional<QueryResult> &alike)
{
    // If it could not be asked, that counts like two rows alike: which one it is stays open.
    const qsizetype count = alike ? alike->rows->count() : 2;
    // Without any, a row that the server counts as added holds other values by now. Else a trigger has kept it out.
    if (count == 0)
        return;
    // With two or more alike this stays without an answer and replaces the earlier one, so
    // storedOtherwise says nothing of the row. With exactly one, that row is taken as the answer.
    auto stored = std::make_shared<StoredRow>();
    if (count == 1)
        stored->answer = std::make_shared<const QueryResult>(*alike);
    // What m_sent points to is const and may be shared with copies of this object, so a changed
    // copy takes its place.
    Sent sent = *m_sent;
    sent.storedRows[lost.row] = stored;
    m_sent = std::make_shared<const Sent>(std::move(sent));
}

void PendingChanges::noteUnsaved(const QList<SentRow> &rows)
{
    Sent sent = *m_sent;
    for (const SentRow &each : rows)
        sent.unsaved.insert(each.row);
    m_sent = std::make_shared<const Sent>(std::move(sent));
}

QStringList PendingChanges::storedOtherwise() const
{
    QStringList differences;
    const PendingChanges &sent = m_sent->changes;
    for (const qsizetype row : sent.changedRows()) {
        const auto stored = m_sent->storedRow(row);
        // Nothing can be said of a row without an answer, and deletions never have one.
        if (!stored || m_sent->unsaved.contains(row))
            continue;
        const QString name = sent.statementFor(row).rowName;
        if (stored->rows->count() == 0) {
            // The server counted the row but the query did not show it, so it was stored out of
            // sight.
            const bool isHidden = stored->rowCount > 0;
            differences.append(name
                               + (isHidden ? " was saved, but your rights do not show it."
                                           : " is not in the table: a trigger has kept it out."));
            continue;
        }
        for (int column = 0; column < columns().size(); ++column) {
            const DatabaseValue *typed = sent.edit(row, column);
            const ColumnDefinition *definition = m_tableInfo.column(columns()[column].name);
            const DatabaseValue now = stored->value(0, column);
            // Only typed cells are compared, so a default that the database filled in is not
            // reported.
            if (typed && definition && !isStoredAs(now, *typed, *definition, stored->rows->format(column)))
                differences.append(QString("%1: \"%2\" holds %3 in place of %4")
                                       .arg(name, columns()[column].name, excerptOf(now), excerptOf(*typed)));
        }
    }
    return differences;
}

qsizetype PendingChanges::placeOnceSaved(qsizetype row) const
{
    // False sorts before true, so rows of the table come first and those still to be added follow,
    // each group by number. Take loaded rows 0 to 2 and added rows 3 and 4: if 1 was deleted and 3
    // was not saved, then 0, 2, 4 and 3 get the places 0, 1, 2 and 3. This must agree with the
    // order that noteSaved builds.
    const auto order = [this](qsizetype each) { return std::pair(m_sent->isStillToBeAdded(each), each); };
    const auto comesBefore = [&](qsizetype other) {
        const bool isDropped = m_sent->isStillToBeAdded(other) && isRowDeleted(other);
        return !isDropped && !m_sent->isGone(other) && order(other) < order(row);
    };
    return row < 0 ? row : std::ranges::count_if(std::views::iota(qsizetype(0), rowCount()), comesBefore);
}

void PendingChanges::noteSaved()
{
    // Holds the frozen copy until the end, as before refers into it and m_sent is reset on the
    // way.
    const std::shared_ptr<const Sent> sent = m_sent;
    const PendingChanges &before = sent->changes;
    QList<QList<DatabaseValue>> rows;
    std::map<qsizetype, RowEdits> editedSince;
    std::map<qsizetype, int, std::greater<>> deletedSince;
    QList<RowEdits> stillToBeAdded;
    for (qsizetype row = 0; row < before.rowCount(); ++row) {
        // Rows that are gone get no place, so those behind them move up. Edits and marks are
        // therefore collected under the new places.
        if (sent->isGone(row))
            continue;
        if (sent->isStillToBeAdded(row)) {
            if (!isRowDeleted(row))
                stillToBeAdded.append(m_insertedRows[row - loadedRowCount()]);
            continue;
        }
        const bool isPending = sent->unsaved.contains(row);
        const auto stored = isPending ? nullptr : sent->storedRow(row);
        QList<DatabaseValue> values;
        RowEdits later;
        for (int column = 0; column < columns().size(); ++column) {
            // For a row that was not saved, nothing counts as sent, so all its edits stay pending
            // on top of the loaded values. For a saved row the server's answer is the new base or,
            // without one, what was sent.
            const DatabaseValue *now = edit(row, column), *then = isPending ? nullptr : before.edit(row, column);
            values.append(stored          ? stored->value(0, column)
                              : isPending ? m_loaded.value(row, column)
                                          : *before.value(row, column));
            // The edit was undone after it had been sent, but the table holds it now. Loaded 1,
            // sent 2 and set back to 1 leaves a new pending edit to 1. An added row has no earlier
            // value to return to.
            const bool isTakenBack = !now && then && !isRowInserted(row) && !isRowDeleted(row);
            // Typed since, or typed over: sent 2 and now 3 leaves 3 pending, while a 2 that still
            // stands is done.
            if (isTakenBack || (now && (!then || *now != *then)))
                later.values[column] = *value(row, column);
        }
        const qsizetype place = rows.size();
        if (!later.values.empty()) {
            // An edit that was not saved keeps its turn. One made since the commit was sent gets a
            // new one, behind the turns given so far.
            later.turn = isPending ? m_editedRows[row].turn : ++m_latestTurn;
            editedSince[place] = std::move(later);
        }
        if (isRowDeleted(row))
            deletedSince[place] = m_deletedRows[row];
        rows.append(values);
    }
    m_insertedRows = stillToBeAdded + m_insertedRows.mid(before.m_insertedRows.size());
    m_editedRows = std::move(editedSince);
    m_deletedRows = std::move(deletedSince);
    m_loaded = QueryResult::fromValues(m_loaded.columns, rows);
    m_sent.reset();
    // These are stored by the old row numbers, which no longer fit.
    m_overtakenCells.clear();
}

QString PendingChanges::refusedRowsQuery() const
{
    QStringList conditions;
    // Without a commit there are no rows, and the result is empty as well. Added rows are left out
    // because the table has none to read for them.
    for (const qsizetype row : m_sent ? m_sent->changes.changedRows() : QList<qsizetype>()) {
        if (!isRowInserted(row))
            conditions.append('(' + m_sqlBuilder.keyCondition(m_tableInfo, keyValues(row)) + ')');
    }
    return conditions.isEmpty()
        ? QString()
        : "SELECT * FROM " + m_sqlBuilder.qualifiedTableName(m_tableInfo.schema, m_tableInfo.name) + " WHERE "
            + conditions.join(" OR ");
}

QStringList PendingChanges::noteRefused(const std::optional<QueryResult> &found)
{
    // The commit ends here in any case, even if nothing was read. send relies on that when it
    // calls this without a result.
    const std::shared_ptr<const Sent> sent = std::exchange(m_sent, nullptr);
    if (!sent || !found)
        return {};

    const QueryResult current = underColumns(columns(), *found);
    // The new values go into this copy. m_loaded keeps the old ones until the end, because rowName
    // and edit still read the rows as they were.
    QList<QList<DatabaseValue>> rows;
    for (qsizetype row = 0; row < loadedRowCount(); ++row)
        rows.append(m_loaded.rows->values(row));
    // Looks for the loaded key, not an edited one, by plain equality. Gives the row count of the
    // result if no row has it.
    const auto placeOf = [&](const QList<DatabaseValue> &values) {
        const auto places = std::views::iota(qsizetype(0), current.rows->count());
        return std::ranges::find_if(places,
                                    [&](qsizetype place) {
                                        return std::ranges::all_of(m_primaryKeyColumns, [&](int column) {
                                            return current.value(place, column) == values[column];
                                        });
                                    })
            - places.begin();
    };
    QStringList news;
    std::set<QString> named;
    QList<qsizetype> missing;
    qsizetype foundCount = 0;
    for (const qsizetype row : sent->changes.changedRows()) {
        if (isRowInserted(row))
            continue;
        const qsizetype place = placeOf(rows[row]);
        if (place == current.rows->count()) {
            missing.append(row);
            continue;
        }
        ++foundCount;
        bool isAsShown = true;
        const QList<DatabaseValue> now = current.rows->values(place);
        for (int column = 0; column < columns().size(); ++column) {
            const QString &name = columns()[column].name;
            const DatabaseValue *typed = edit(row, column);
            // A cell is no news if it would not be compared, still holds what was loaded, or holds
            // by now just what was typed.
            if (!isCompared(row, column) || now[column] == rows[row][column] || (typed && now[column] == *typed))
                continue;
            // A change under an edit is told for its own row. Other cells are told once for a
            // column: if three rows marked for deletion all have a new value in the same column,
            // only the first is named.
            if (typed || named.insert(name).second)
                news.append(QString("Row %1: \"%2\" holds %3 now").arg(rowName(row), name, excerptOf(now[column])));
            m_overtakenCells.insert({ row, column });
            isAsShown = false;
        }
        // The user marked a row that looked different, so the mark goes and has to be set again.
        // Edits stay.
        if (!isAsShown)
            m_deletedRows.erase(row);
        rows[row] = now;
    }
    // Else one of them may be there, under a key that reads otherwise by now: after SET TIME ZONE, for instance.
    if (foundCount == current.rows->count()) {
        // This mark is what changedRows looks for, so the deletion of such a row is not sent
        // again. It needs no message either, since the row is gone as was wanted.
        for (const qsizetype row : missing) {
            m_overtakenCells.insert({ row, m_primaryKeyColumns.first() });
            if (!isRowDeleted(row))
                news.append(QString("Row %1 is gone, so its edits can only be undone").arg(rowName(row)));
        }
    }
    m_loaded = QueryResult::fromValues(m_loaded.columns, rows);
    return news;
}

// Null means that the cell has no edit, while an edit to NULL gives a pointer to a null value. It
// points into the stored edits, so it must not be used after that edit was changed or removed.
const DatabaseValue *PendingChanges::edit(qsizetype row, int column) const
{
    const auto find = [](const auto &map, auto key) {
        const auto found = map.find(key);
        return found == map.end() ? nullptr : &found->second;
    };
    const RowEdits *edits = isRowInserted(row) ? &m_insertedRows[row - loadedRowCount()] : find(m_editedRows, row);
    return edits ? find(edits->values, column) : nullptr;
}

QList<ColumnValue> PendingChanges::named(const RowEdits &edits) const
{
    QList<ColumnValue> values;
    // The map is sorted by column, so the values come in the order of the grid, in whatever order
    // they were typed.
    for (const auto &[column, value] : edits.values)
        values.append({ columns()[column].name, value });
    return values;
}

QList<ColumnValue> PendingChanges::keyValues(qsizetype row) const
{
    QList<ColumnValue> key;
    for (const int column : m_primaryKeyColumns)
        key.append({ columns()[column].name, m_loaded.value(row, column) });
    return key;
}

QList<ColumnValue> PendingChanges::editedKeyValues(qsizetype row) const
{
    QList<ColumnValue> key;
    for (const int column : m_primaryKeyColumns)
        key.append({ columns()[column].name, *value(row, column) });
    return key;
}
