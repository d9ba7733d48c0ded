#include "tablemode/filter/FilterPillView.h"

#include "ui/Labels.h"
#include "ui/look/Look.h"
#include "ui/MenuItems.h"

#include <QBoxLayout>
#include <QPainter>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

static constexpr int widestText = 280;

static QString displayText(const FilterCondition &filter)
{
    const QString test = filter.column + ' ' + rawValue(filter.op);
    return takesValue(filter.op) ? test + " \"" + filter.value + '"' : test;
}

FilterPillView::FilterPillView(const FilterCondition &filter, QWidget *parent) : QWidget(parent)
{
    const QString text = displayText(filter);
    auto *edit = new QPushButton;
    edit->setFlat(true);
    edit->setProperty("small", true);
    edit->setFont(Font::small());
    edit->setText(
        plainTitle(edit->fontMetrics().elidedText(QString(text).replace('\n', ' '), Qt::ElideMiddle, widestText)));
    edit->setToolTip(plainToolTip(text));
    connect(edit, &QPushButton::clicked, this, &FilterPillView::editRequested);
    setFocusProxy(edit);
    layOut(edit, 0);
}

FilterPillView::FilterPillView(const QString &sql, QWidget *parent) : QWidget(parent)
{
    auto *label = new ElidedLabel(sql, Font::small());
    label->setMaximumWidth(widestText);
    label->setMinimumHeight(Metric::smallControlHeight);
    layOut(label, Metric::gap);
}

void FilterPillView::layOut(QWidget *text, int indent)
{
    QToolButton *remove = makeSymbolButton("xmark.circle.fill", "Remove filter", 20, 12);
    connect(remove, &QToolButton::clicked, this, &FilterPillView::removeRequested);

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(indent, 0, 2, 0);
    row->setSpacing(0);
    row->addWidget(text);
    row->addWidget(remove);
}

void FilterPillView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), Color::tertiaryLabel.withAlpha(0.16), Qt::transparent, Metric::controlRadius);
}
