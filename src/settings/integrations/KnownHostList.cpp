#include "settings/integrations/KnownHostList.h"

#include "ui/MenuItems.h"
#include "ui/look/Symbols.h"
#include "ui/TextRun.h"
#include "ui/controls/Badge.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QPainter>
#include <QStyledItemDelegate>

using namespace DesignTokens;

namespace {

constexpr int rowHeight = 46;
constexpr int mostVisibleRows = 6;

class KnownHostRow final : public QStyledItemDelegate {
public:
    KnownHostRow(QList<KnownHostEntry> entries, bool isSystem, QObject *parent)
        : QStyledItemDelegate(parent),
          m_entries(std::move(entries)),
          m_isSystem(isSystem)
    {
    }

    QSize sizeHint(const QStyleOptionViewItem &, const QModelIndex &) const override { return { 1, rowHeight }; }

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const KnownHostEntry &entry = m_entries[index.row()];
        if (option.state & QStyle::State_HasFocus)
            painter->fillRect(option.rect, Color::hover);
        QRect room = option.rect.adjusted(4, 0, -4, 0);
        if (m_isSystem) {
            drawTrailingRun(*painter, room, "system", Font::caption(), Color::tertiaryLabel);
        } else {
            const bool isSelected = option.state & QStyle::State_Selected;
            drawSymbol(*painter, { room.topLeft(), QSize(Metric::icon, rowHeight) },
                       isSelected ? "checkmark.circle.fill" : "circle",
                       isSelected ? Color::accent : Color::secondaryLabel);
            room.setLeft(room.left() + Metric::icon + 12);
        }

        const QSize badge = Badge::sizeFor(entry.keyTypeBadge);
        QRect line(room.left(), room.top() + 5, room.width() - badge.width() - Metric::gap, 20);
        drawRun(*painter, line, entry.displayHost, Font::monospaced(13, QFont::Medium),
                m_isSystem ? Color::secondaryLabel : Color::label);
        const QPoint corner(line.left() + Metric::gap, line.top() + (line.height() - badge.height()) / 2);
        Badge::draw(*painter, { corner, badge }, entry.keyTypeBadge, m_isSystem ? Color::systemGray : Color::accent);
        line = { room.left(), line.bottom() + 1, room.width(), 16 };
        drawRun(*painter, line, entry.fingerprint, Font::monoCaption(), Color::tertiaryLabel);
    }

private:
    QList<KnownHostEntry> m_entries;
    bool m_isSystem;
};

}

KnownHostList::KnownHostList(QList<KnownHostEntry> entries, Source source) : m_entries(std::move(entries))
{
    setAccessibleName(source == Source::app ? "Trusted SSH hosts" : "System hosts");
    setItemDelegate(new KnownHostRow(m_entries, source == Source::system, this));
    setUniformItemSizes(true);
    setSelectionMode(source == Source::app ? MultiSelection : NoSelection);
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    viewport()->setAutoFillBackground(false);
    for (const KnownHostEntry &entry : std::as_const(m_entries))
        addItem(entry.displayHost);
    setFixedHeight(std::min(count(), mostVisibleRows) * rowHeight);
}

QByteArrayList KnownHostList::selectedLines() const
{
    QByteArrayList lines;
    for (const QModelIndex &index : selectedIndexes())
        lines << m_entries[index.row()].rawLine;
    return lines;
}

void KnownHostList::contextMenuEvent(QContextMenuEvent *event)
{
    const QModelIndex index = event->reason() == QContextMenuEvent::Keyboard ? currentIndex() : indexAt(event->pos());
    if (!index.isValid())
        return;
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    addCopyItem(*menu, "doc.on.doc", "Copy Fingerprint", m_entries[index.row()].fingerprint);
    menu->popup(event->globalPos());
}
