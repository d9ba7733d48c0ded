#include "ui/Layouts.h"

template <typename Layout> static Layout *makeFlush(QWidget *parent)
{
    auto *layout = new Layout(parent);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    return layout;
}

QVBoxLayout *flushColumn(QWidget *parent) { return makeFlush<QVBoxLayout>(parent); }

QHBoxLayout *flushRow(QWidget *parent) { return makeFlush<QHBoxLayout>(parent); }

void stackFlush(QWidget *parent, std::initializer_list<QWidget *> widgets)
{
    QVBoxLayout *column = flushColumn(parent);
    for (QWidget *widget : widgets)
        column->addWidget(widget);
}
