#pragma once

#include <QWidget>

class Label;
class LinesField;
class QHBoxLayout;
class QLineEdit;
class QToolButton;
class RowDraft;

/// One column of the open row: its name, its type and its value.
class RowFieldView final : public QWidget {
    Q_OBJECT
public:
    RowFieldView(const RowDraft &draft, int column, QWidget *parent = nullptr);

    /// Of the column.
    QString name() const;
    /// For any row of the table and columns that it was made for.
    void showValue(const RowDraft &draft);
    void setState(const RowDraft &draft);

signals:
    void edited(const QString &text);
    void returnPressed();
    void followRequested();

protected:
    void changeEvent(QEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    /// The one that the value is typed into.
    QWidget *input() const;
    void setText(const QString &text);
    void showWhetherNull();

    int m_column;
    bool m_isNull = false;
    QWidget *m_changeMark;
    QLineEdit *m_field;
    LinesField *m_lines = nullptr;
    Label *m_fixedValue;
    QHBoxLayout *m_value;
    QToolButton *m_follow = nullptr;
};
