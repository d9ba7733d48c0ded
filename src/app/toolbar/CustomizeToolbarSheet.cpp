#include "app/toolbar/CustomizeToolbarSheet.h"

#include "ui/Labels.h"

#include <QBoxLayout>
#include <QListWidget>
#include <QPushButton>

using namespace DesignTokens;

CustomizeToolbarSheet::CustomizeToolbarSheet(QWidget *window)
    : Sheet("Customize Toolbar", window),
      m_list(new QListWidget)
{
    m_list->setAccessibleName("Toolbar items");
    m_list->setDragDropMode(QAbstractItemView::InternalMove);
    m_list->setMinimumSize(360, 15 * Metric::tableRow);
    content()->addWidget(
        new Label("Tick the items to show, and drag them into order.", Font::body(), Color::secondaryLabel));
    content()->addWidget(m_list);
    connect(addSideButton("Restore Defaults"), &QPushButton::clicked, this,
            [this] { showItems(defaultToolbarItems()); });
    connect(addButton("Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(addDefaultButton("Done"), &QPushButton::clicked, this, &QDialog::accept);
    showItems(savedToolbarItems());
}

void CustomizeToolbarSheet::accept()
{
    QList<ToolbarItem> chosen;
    for (int index = 0; index < m_list->count(); ++index) {
        if (const QListWidgetItem *row = m_list->item(index); row->checkState() == Qt::Checked)
            chosen << ToolbarItem(row->data(Qt::UserRole).toInt());
    }
    saveToolbarItems(chosen);
    Sheet::accept();
}

void CustomizeToolbarSheet::showItems(const QList<ToolbarItem> &chosen)
{
    const auto addRow = [this](ToolbarItem item, Qt::CheckState state) {
        auto *row = new QListWidgetItem(displayName(item), m_list);
        row->setData(Qt::UserRole, int(item));
        row->setCheckState(state);
        row->setSizeHint({ 0, Metric::tableRow });
    };
    m_list->clear();
    for (const ToolbarItem item : chosen)
        addRow(item, Qt::Checked);
    for (size_t index = 0; index < rawValues(ToolbarItem()).size(); ++index) {
        if (const auto item = ToolbarItem(index); isSpace(item) || !chosen.contains(item))
            addRow(item, Qt::Unchecked);
    }
}
