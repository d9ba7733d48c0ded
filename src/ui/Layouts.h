#pragma once

#include <QBoxLayout>

// Layouts without margins or gaps, for bars and panes that touch.

QVBoxLayout *flushColumn(QWidget *parent = nullptr);
QHBoxLayout *flushRow(QWidget *parent = nullptr);

/// From top to bottom.
void stackFlush(QWidget *parent, std::initializer_list<QWidget *> widgets);
