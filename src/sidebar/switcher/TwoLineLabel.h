#pragma once

#include "ui/Labels.h"

/// Takes a second line when it needs one, and is cut after that.
class TwoLineLabel final : public Label {
    Q_OBJECT
public:
    TwoLineLabel(const QString &text, const QFont &font, DesignTokens::DynamicColor color = DesignTokens::Color::label);

    QSize sizeHint() const override { return { 0, fontMetrics().height() }; }
    QSize minimumSizeHint() const override { return sizeHint(); }
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QStringList linesFor(int width) const;
};
