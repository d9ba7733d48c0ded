#include "inspectors/InspectorControls.h"

#include "ui/BNThemedView.h"
#include "ui/Labels.h"

#include <QBoxLayout>
#include <QClipboard>
#include <QGuiApplication>
#include <QPushButton>

using namespace DesignTokens;

QPushButton *makeCopyButton(const QString &title, std::function<QString()> text)
{
    QPushButton *button = makeSmallButton(title);
    QObject::connect(button, &QPushButton::clicked,
                     [text = std::move(text)] { QGuiApplication::clipboard()->setText(text()); });
    return button;
}

QWidget *makeFooter(const QString &note, std::initializer_list<QWidget *> controls)
{
    // Without a ground of its own, which would cover the round corners of a popover.
    auto *footer = new BNThemedView(Color::popoverBackground.withAlpha(0), Qt::TopEdge);
    footer->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    auto *row = new QHBoxLayout(footer);
    row->setContentsMargins(12, Metric::gap, Metric::gap, Metric::gap);
    row->setSpacing(Metric::gap);
    row->addWidget(new ElidedLabel(note, Font::caption(), Color::tertiaryLabel), 1);
    for (QWidget *control : controls)
        row->addWidget(control, 0, Qt::AlignBottom);
    return footer;
}

void stackFlush(QWidget *parent, std::initializer_list<QWidget *> widgets)
{
    auto *column = new QVBoxLayout(parent);
    column->setContentsMargins({});
    column->setSpacing(0);
    for (QWidget *widget : widgets)
        column->addWidget(widget);
}
