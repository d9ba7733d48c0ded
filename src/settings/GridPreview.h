#pragma once

#include <QWidget>

/// Two rows as a grid shows them under the settings in force.
class GridPreview final : public QWidget {
public:
    GridPreview();

protected:
    void paintEvent(QPaintEvent *event) override;
};
