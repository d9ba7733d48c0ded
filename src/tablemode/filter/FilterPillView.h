#pragma once

#include "tablemode/filter/FilterCondition.h"

#include <QWidget>

/// One applied condition in a few words: name contains "abc".
class FilterPillView final : public QWidget {
    Q_OBJECT
public:
    explicit FilterPillView(const FilterCondition &filter, QWidget *parent = nullptr);
    /// For a condition in SQL, which can only be removed.
    explicit FilterPillView(const QString &sql, QWidget *parent = nullptr);

signals:
    void editRequested();
    void removeRequested();

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    void layOut(QWidget *text, int indent);
};
