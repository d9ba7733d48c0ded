#pragma once

#include "tablemode/paging/PagePosition.h"
#include "tablemode/structure/TableViewTab.h"
#include "ui/look/BNThemedView.h"

class Label;
class QComboBox;
class QPushButton;
class QToolButton;
class SegmentedPicker;

/// The bar below a table: its views and, with the rows, the paging and the way to the filters.
class UnifiedFooterView final : public BNThemedView {
    Q_OBJECT
public:
    struct State {
        TableViewTab selectedTab = TableViewTab::data;
        PagePosition position;
        /// Until those at `position` have arrived.
        bool showsEarlierRows = false;
        qsizetype activeFilterCount = 0;
        /// Why the page takes its time; mostly empty.
        QString delay {};
        /// Other than the one that is open, each with the reason if there is one.
        QStringList unsavedRows {};
    };

    explicit UnifiedFooterView(QWidget *parent = nullptr);

    void setState(const State &state);

signals:
    void tabPicked(TableViewTab tab);
    void pagePicked(qint64 page);
    void pageSizePicked(qint64 pageSize);
    void unsavedRowsClicked();
    void filterIndicatorClicked();

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    QWidget *makeRowControls();
    void showActiveFilters(qsizetype count);

    qint64 m_currentPage = 1;
    PagePosition m_shownPosition;
    SegmentedPicker *m_tabs;
    QWidget *m_rowControls = nullptr;
    Label *m_range;
    QToolButton *m_previous;
    Label *m_page;
    QToolButton *m_next;
    Label *m_pageSizeCaption;
    QComboBox *m_pageSize;
    QPushButton *m_unsavedRows;
    QPushButton *m_filterIndicator;
};
