#pragma once

#include "tabs/TabModel.h"

#include <QWidget>

class QToolButton;

QString tabSymbolName(const TabKind &kind);

/// One tab in the tab bar.
class TabCellView final : public QWidget {
    Q_OBJECT
public:
    struct State {
        TabKind kind;
        QString title;
        bool isPreview = false;
        bool isActive = false;
        /// Its divider is the left edge of the active tab.
        bool precedesActive = false;

        bool operator==(const State &) const = default;
    };

    explicit TabCellView(QWidget *parent);

    void setState(const State &state);

signals:
    void selected();
    void closeRequested();
    /// The tool tip is about to show.
    void toolTipWanted();

protected:
    bool event(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void enterEvent(QEnterEvent *event) override;
    void leaveEvent(QEvent *event) override;

private:
    void refresh();

    State m_state;
    QToolButton *m_closeButton;
};
