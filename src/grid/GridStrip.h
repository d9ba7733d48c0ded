#pragma once

#include "ui/look/BNThemedView.h"

class ElidedLabel;

/// A thin line above or below the table: a text, and at the right the controls that are added to its layout.
class GridStrip : public BNThemedView {
public:
    /// `tableEdge` is the side that touches the table. Stands hidden at the end of the parent's layout.
    GridStrip(Qt::Edge tableEdge, const QFont &font, QWidget *parent);

    void setText(const QString &text);

private:
    ElidedLabel *m_label;
};
