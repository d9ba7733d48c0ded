#include "editor/history/HistoryTableModel.h"

#include "editor/text/DocumentText.h"
#include "platform/text/TimeText.h"
#include "ui/Labels.h"
#include "ui/look/DesignTokens.h"

#include <QLocale>

using namespace DesignTokens;
using Column = HistoryTableModel::Column;

namespace {

/// The locale's short date, and its time with seconds but without the zone.
QString timeText(Timestamp time)
{
    const QLocale locale;
    const QDateTime local = toDateTime(time);
    const QString timeFormat = locale.timeFormat(QLocale::LongFormat).remove("(t)").remove('t').remove("()").trimmed();
    return locale.toString(local.date(), QLocale::ShortFormat) + ' ' + locale.toString(local.time(), timeFormat);
}

QString textOf(const HistoryEntry &entry, int column)
{
    // The history does not know how far a run came that failed or was stopped.
    if (entry.status != HistoryEntry::Status::success && (column == Column::duration || column == Column::rows))
        return {};
    switch (column) {
    case Column::status: return "●";
    case Column::sql: return oneLinePreview(entry.sql, 120);
    case Column::duration: return durationText(double(entry.durationMs) / 1000);
    case Column::rows: return entry.rowsAffected < 0 ? "?" : QString::number(entry.rowsAffected);
    default: return timeText(entry.executedAt);
    }
}

QColor colorOf(const HistoryEntry &entry, int column)
{
    switch (column) {
    case Column::status: return std::array { Color::success, Color::error, Color::warning }.at(size_t(entry.status));
    case Column::sql: return Color::label;
    case Column::time: return Color::tertiaryLabel;
    default: return Color::secondaryLabel;
    }
}

/// All that a screen has room for.
QString toolTipOf(const HistoryEntry &entry)
{
    const QString reason = entry.errorMessage ? "\n\n" + errorExcerpt(*entry.errorMessage) : QString();
    return plainToolTip(excerpt(entry.sql.trimmed(), 4000, 40) + reason);
}

int alignmentOf(int column)
{
    if (column == Column::status)
        return Qt::AlignCenter;
    return Qt::AlignVCenter | (column == Column::duration || column == Column::rows ? Qt::AlignRight : Qt::AlignLeft);
}

}

void HistoryTableModel::setEntries(QList<HistoryEntry> entries)
{
    beginResetModel();
    m_entries = std::move(entries);
    endResetModel();
}

QVariant HistoryTableModel::data(const QModelIndex &index, int role) const
{
    const int column = index.column();
    switch (role) {
    case Qt::DisplayRole:
        return column == connection ? m_names(entry(index.row()).connectionId) : textOf(entry(index.row()), column);
    case Qt::ToolTipRole: return toolTipOf(entry(index.row()));
    case Qt::ForegroundRole: return colorOf(entry(index.row()), column);
    case Qt::FontRole: return column == status ? Font::system(8) : Font::monoSmall();
    case Qt::TextAlignmentRole: return alignmentOf(column);
    case Qt::AccessibleTextRole: return column == status ? rawValue(entry(index.row()).status) : QVariant();
    default: return {};
    }
}

QVariant HistoryTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation == Qt::Horizontal && role == Qt::DisplayRole)
        return QString(std::array { "", "Query", "Connection", "Duration", "Rows", "Time" }.at(section));
    if (role == Qt::AccessibleTextRole && section == status)
        return "Status";
    return role == Qt::TextAlignmentRole ? alignmentOf(section) : QVariant();
}
