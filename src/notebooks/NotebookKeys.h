#pragma once

#include <QString>
#include <optional>

class QKeyEvent;

/// What the keyboard does to the cell that has the focus.
enum class NotebookKey { run, runAndAdvance, insertSQL, insertMarkdown, moveUp, moveDown, deleteCell };

std::optional<NotebookKey> notebookKeyOf(const QKeyEvent &event);
/// As the platform writes it.
QString shortcutText(NotebookKey key);
