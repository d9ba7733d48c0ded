#pragma once

// What the parts of the sheet "Bring to Local" are made of.

#include <QString>

class FormBindings;
class LocalSnapshotViewModel;
class QGroupBox;
class QPushButton;
class QVBoxLayout;
class QWidget;
class SymbolNote;

/// They are refreshed on every change of the model, for as long as `view` lives.
FormBindings *makeBindings(const LocalSnapshotViewModel &model, QWidget *view);

QVBoxLayout *makeBoxColumn(QGroupBox *box);
/// A column that begins with a hairline.
QWidget *makeSection();
/// Shows and hides `section`, which is hidden at first.
QPushButton *makeDisclosureButton(const QString &showTitle, const QString &hideTitle, QWidget *section);

QWidget *makeTitleWithNote(QWidget *title, QWidget *note);
QWidget *makeSpinnerRow(QWidget *text);
SymbolNote *makeWarning(const QString &text);
