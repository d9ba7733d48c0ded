#include "snapshot/copy/planning/SnapshotRow.h"

DatabaseValue SnapshotRow::value(const QString &column) const
{
    const int index = m_answer->columnsByName.value(column, -1);
    return index < 0 ? DatabaseValue() : m_answer->rows->value(m_row, index);
}

std::optional<std::string_view> SnapshotRow::bytes(const QString &column) const
{
    const int index = m_answer->columnsByName.value(column, -1);
    if (index < 0 || m_answer->rows->isNull(m_row, index))
        return std::nullopt;
    return m_answer->rows->bytes(m_row, index);
}

qsizetype SnapshotRow::size() const
{
    qsizetype size = 0;
    for (int column = 0; column < m_answer->rows->columnCount(); ++column)
        size += qsizetype(m_answer->rows->bytes(m_row, column).size());
    return size;
}

bool SnapshotRow::hasNullIn(const QStringList &columns) const
{
    return std::ranges::any_of(columns, [this](const QString &column) { return !bytes(column); });
}

QByteArray SnapshotRow::key(const QStringList &columns) const
{
    QByteArray key;
    for (const QString &column : columns) {
        if (const auto cell = bytes(column))
            appendWithLength(key, *cell);
        else
            key += '-';
    }
    return key;
}

void appendWithLength(QByteArray &list, QByteArrayView item)
{
    list.append(QByteArray::number(item.size())).append(':').append(item);
}
