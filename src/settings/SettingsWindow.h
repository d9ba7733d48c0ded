#pragma once

#include "settings/SettingsPane.h"

#include <QWidget>

class QButtonGroup;
class QScrollArea;

/// A window beside the main one, with a row of tabs above the chosen pane. It is deleted when it closes.
class SettingsWindow final : public QWidget {
    Q_OBJECT
public:
    /// No pane is made before `showPane`.
    explicit SettingsWindow(const QList<SettingsPane> &panes, QWidget *owner = nullptr);

    void showPane(int index);
    /// Gives the keyboard to the control of this accessible name, in the pane that is shown.
    void showControl(const QString &name);

signals:
    void paneChosen(int index);

protected:
    bool focusNextPrevChild(bool next) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    QButtonGroup *m_tabs;
    QScrollArea *m_scrollArea;
};
