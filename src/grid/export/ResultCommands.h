#pragma once

class QWidget;

/// From now on `view` answers "Export Results..." and "Copy as …" while a grid inside it shows a result.
void handleResultCommands(QWidget *view);
/// "Copy as …" alone.
void handleCopyCommands(QWidget *view);
