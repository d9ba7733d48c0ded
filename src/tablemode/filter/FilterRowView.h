#pragma once

#include "tablemode/filter/FilterCondition.h"

#include <QWidget>

class QComboBox;
class QLineEdit;
class QPushButton;

/// One condition that is being edited: column, operator and value.
class FilterRowView final : public QWidget {
    Q_OBJECT
public:
    /// The row shows what the user makes of `filter`, so the caret is never disturbed.
    FilterRowView(FilterCondition filter, const QStringList &columns, QWidget *parent = nullptr);

    void setColumns(const QStringList &columns);
    /// The word that joins it to the conditions before it; nothing for the first.
    void setCombinator(std::optional<FilterCombinator> combinator);

signals:
    void edited(const FilterCondition &filter);
    void combinatorToggled();
    void applyRequested();
    void removeRequested();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void readControls();

    FilterCondition m_filter;
    QPushButton *m_combinator;
    QComboBox *m_column;
    QComboBox *m_operator;
    QLineEdit *m_value;
};
