#pragma once

#include "support/Testing.h"

#include <QHeaderView>
#include <QTableView>

/// The first grid inside a view, as the user sees and clicks it.
class ShownGrid {
public:
    explicit ShownGrid(const QWidget *view) : m_table(view->findChild<QTableView *>()) { }

    QTableView *table() const { return m_table; }

    /// From top to bottom.
    QStringList column(int column) const
    {
        QStringList texts;
        for (int row = 0; row < m_table->model()->rowCount(); ++row)
            texts.append(m_table->model()->index(row, column).data().toString());
        return texts;
    }

    void click(int row, int column, Qt::KeyboardModifiers modifiers = {}) const
    {
        QTest::mouseClick(m_table->viewport(), Qt::LeftButton, modifiers,
                          m_table->visualRect(m_table->model()->index(row, column)).center());
    }

    void clickHeader(int column) const
    {
        const QHeaderView *header = m_table->horizontalHeader();
        QTest::mouseClick(header->viewport(), Qt::LeftButton, {}, { header->sectionViewportPosition(column) + 30, 10 });
    }

private:
    QTableView *m_table;
};
