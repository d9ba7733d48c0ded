#pragma once

class QFileDialog;
class QString;
class QWidget;

// Each begins in the folder of `currentPath`, only chooses a path, and deletes itself when it closes.

QFileDialog *makeOpenDatabasePanel(QWidget *view, const QString &currentPath);
QFileDialog *makeNewDatabasePanel(QWidget *view, const QString &currentPath);
/// What becomes of the path that it gives: a new file gets an extension by which the panel to open lists it.
QString newDatabasePath(const QString &chosen);
QFileDialog *makeKeyFilePanel(QWidget *view, const QString &currentPath);
