#pragma once

class QWidget;

/// From now on `view` answers "Export Results..." and "Copy as …" while a grid inside it shows a result.
void handleResultCommands(QWidget *view);
/// A file is being written from a grid inside `view`, with which it would be given up.
bool isExportingFrom(const QWidget *view);
/// "Copy as …" alone.
void handleCopyCommands(QWidget *view);
