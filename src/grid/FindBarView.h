#pragma once

#include "ui/look/BNThemedView.h"

class DataGridViewController;
class Label;
class QLineEdit;
class QShortcut;

/// Searches the rows of a grid. Hidden until it is asked for by its key.
class FindBarView final : public BNThemedView {
    Q_OBJECT
public:
    /// Its keys work wherever the focus is in the window, while `keyScope` is visible; Escape only inside that.
    FindBarView(DataGridViewController *grid, QWidget *keyScope);

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    QWidget *makeMatchControls();
    void addShortcuts(QWidget *keyScope);
    void setOpen(bool isOpen);
    void showMatches(qsizetype total, qsizetype current);

    DataGridViewController *m_grid;
    QLineEdit *m_field;
    Label *m_counter;
    QList<QWidget *> m_arrows;
    QList<QShortcut *> m_shortcutsWhileOpen;
};
