#pragma once

#include "ui/Labels.h"

/// A command, a path or a few lines of SQL on a pale ground: monospaced, wrapped, and open to selecting and copying.
class CodeLabel final : public Label {
    Q_OBJECT
public:
    explicit CodeLabel(const QString &text = {}, QWidget *parent = nullptr);

protected:
    void paintEvent(QPaintEvent *event) override;
};
