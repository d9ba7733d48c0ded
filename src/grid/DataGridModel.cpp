#include "grid/DataGridModel.h"

void DataGridModel::setResult(std::optional<QueryResult> result)
{
    beginResetModel();
    m_result = std::move(result);
    m_order = {};
    m_rowCount = countRows();
    forgetLargeCellTexts();
    endResetModel();
    emit contentChanged();
}

void DataGridModel::setOrder(RowOrder order)
{
    m_order = std::move(order);
    emit contentChanged();
}

void DataGridModel::setGridSettings(const GridSettings &settings)
{
    m_settings = settings;
    forgetLargeCellTexts();
    updateRowCount();
    emit needsRepaint();
}

void DataGridModel::setEditingDelegate(DataGridEditingDelegate *delegate)
{
    m_editingDelegate = delegate;
    reloadRows();
}

void DataGridModel::reloadRows()
{
    updateRowCount();
    emit contentChanged();
}

DatabaseValue DataGridModel::value(qsizetype row, int column) const
{
    if (row < 0 || column < 0 || column >= columnCount())
        return {};
    if (isModified(row, column))
        return pendingChanges()->value(row, column).value_or(DatabaseValue());
    return row < m_result->rows->count() ? m_result->value(row, column) : DatabaseValue();
}

CellText DataGridModel::text(qsizetype row, int column) const
{
    if (pendingChanges() && pendingChanges()->takesDefault(row, column))
        return { "DEFAULT", DesignTokens::Color::tertiaryLabel };
    if (row >= m_result->rows->count() || isModified(row, column))
        return CellText::of(value(row, column), m_settings);
    return isLarge(row, column) ? m_largeCellTexts->textOf({ row, column })
                                : CellText::of(*m_result->rows, { row, column }, m_settings);
}

QString DataGridModel::sample(qsizetype row, int column) const
{
    if (!isLarge(row, column))
        return text(row, column).text;
    const auto beginning = m_largeCellTexts->beginningOf({ row, column });
    return beginning ? beginning->text : "12345678 bytes";
}

bool DataGridModel::isLarge(qsizetype row, int column) const
{
    return row < m_result->rows->count() && m_largeCellTexts->isLarge({ row, column });
}

bool DataGridModel::canEdit(qsizetype row) const { return pendingChanges() && pendingChanges()->canEditRow(row); }

bool DataGridModel::isDeleted(qsizetype row) const { return pendingChanges() && pendingChanges()->isRowDeleted(row); }

bool DataGridModel::isModified(qsizetype row, int column) const
{
    return pendingChanges() && pendingChanges()->isCellModified(row, column);
}

int DataGridModel::columnCount(const QModelIndex &parent) const
{
    return m_result && !parent.isValid() ? int(m_result->columns.size()) : 0;
}

QVariant DataGridModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid() || role != Qt::DisplayRole)
        return {};
    return text(m_order.rowAt(index.row()), index.column()).text;
}

QVariant DataGridModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole || section < 0 || section >= columnCount())
        return {};
    return m_result->columns[section].name;
}

const PendingChanges *DataGridModel::pendingChanges() const
{
    return m_editingDelegate ? m_editingDelegate->pendingChanges() : nullptr;
}

int DataGridModel::countRows() const
{
    if (!m_result)
        return 0;
    const qsizetype inserted = pendingChanges() ? pendingChanges()->rowCount() - pendingChanges()->loadedRowCount() : 0;
    const int mostRows = std::numeric_limits<int>::max() / m_settings.rowHeight();
    return int(std::min<qsizetype>(m_result->rows->count() + inserted, mostRows));
}

void DataGridModel::updateRowCount()
{
    const int count = countRows();
    if (count > m_rowCount) {
        beginInsertRows({}, m_rowCount, count - 1);
        m_rowCount = count;
        endInsertRows();
    } else if (count < m_rowCount) {
        beginRemoveRows({}, count, m_rowCount - 1);
        m_rowCount = count;
        endRemoveRows();
    }
}

void DataGridModel::forgetLargeCellTexts()
{
    m_largeCellTexts = m_result ? std::make_unique<LargeCellTexts>(m_result->rows, m_settings) : nullptr;
    if (m_largeCellTexts)
        connect(m_largeCellTexts.get(), &LargeCellTexts::decoded, this, &DataGridModel::needsRepaint);
}
