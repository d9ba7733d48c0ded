#pragma once

#include "ui/controls/WrappingLabel.h"

/// For what a server or another program said: it can be selected, takes the width that there is, and breaks even a
/// word that is longer than a line.
class MessageLabel final : public WrappingLabel {
public:
    explicit MessageLabel(const QFont &font, DesignTokens::DynamicColor color = DesignTokens::Color::label);

    int heightForWidth(int width) const override;

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void breakLongWords() const;
};
