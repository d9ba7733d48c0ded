#pragma once

#include "terminal/emulator/TerminalLine.h"

#include <QRgb>

/// What a style looks like in the appearance that is in force.
struct TerminalColors {
    explicit TerminalColors(const TerminalStyle &style = {});

    /// The foreground, made lighter or darker where letters could not be read in it: programs choose their colours
    /// without knowing ours.
    QRgb text() const;

    QRgb foreground;
    QRgb background;
};
