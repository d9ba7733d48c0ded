#pragma once

#include "ui/Labels.h"

/// Takes the width that there is, and as many lines as it then needs. A path or another long word has no place to
/// break at: it is cut, and does not widen the window.
class WrappingLabel : public Label {
public:
    explicit WrappingLabel(const QString &text = {}, const QFont &font = DesignTokens::Font::body(),
                           DesignTokens::DynamicColor color = DesignTokens::Color::label)
        : Label(text, font, color)
    {
        setWordWrap(true);
        setMinimumWidth(1);
    }

    /// QLabel notes this in its size policy, where setting another one would lose it.
    bool hasHeightForWidth() const override { return true; }
};
