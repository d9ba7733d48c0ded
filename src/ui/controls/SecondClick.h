#pragma once

class QAbstractButton;

/// Who double-clicks `button` out of habit does it once, and does not press what it has turned into.
void ignoreSecondClick(QAbstractButton *button);
