#pragma once

#include <optional>
#include <stop_token>

class QWidget;

/// From now on `view` answers "Export Results..." and "Copy as …" while a grid inside it shows a result.
void handleResultCommands(QWidget *view);
/// While a file is being written from a grid inside `view`, with which it would be given up.
std::optional<std::stop_token> endOfExportFrom(const QWidget *view);
/// "Copy as …" alone.
void handleCopyCommands(QWidget *view);
