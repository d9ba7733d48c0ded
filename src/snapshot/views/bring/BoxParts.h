#pragma once

// What the parts of the sheet "Bring to Local" are made of.

#include <QString>

class FormBindings;
class LocalSnapshotViewModel;
class QGroupBox;
class QVBoxLayout;
class QWidget;
class SymbolNote;

/// They are refreshed on every change of the model, for as long as `view` lives.
FormBindings *makeBindings(const LocalSnapshotViewModel &model, QWidget *view);

QVBoxLayout *makeBoxColumn(QGroupBox *box);
/// A column that begins with a hairline.
QWidget *makeSection();

inline constexpr int titleNoteSpacing = 2;
QWidget *makeTitleWithNote(QWidget *title, QWidget *note);
QWidget *makeSpinnerRow(QWidget *text);
SymbolNote *makeWarning(const QString &text);
