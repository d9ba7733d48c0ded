#pragma once

#include <QString>

/// The text itself when not every "%" in it begins a valid code, or the codes are no UTF-8.
QString percentDecodedIfValid(const QString &text);
