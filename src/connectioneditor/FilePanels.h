#pragma once

class QFileDialog;
class QString;
class QWidget;

// Each begins in the folder of `currentPath`, only chooses a path, and deletes itself when it closes.

QFileDialog *makeOpenDatabasePanel(QWidget *view, const QString &currentPath);
QFileDialog *makeNewDatabasePanel(QWidget *view, const QString &currentPath);
QFileDialog *makeKeyFilePanel(QWidget *view, const QString &currentPath);
