/*
 * Supplies parts that inspectors are put together from: a button that copies, a footer with a
 * note, and a column without gaps.
 */
#include "inspectors/InspectorControls.h"

#include "ui/Labels.h"

#include <QBoxLayout>
#include <QClipboard>
#include <QGuiApplication>
#include <QPushButton>

using namespace DesignTokens;

QPushButton *makeCopyButton(const QString &title, std::function<QString()> text)
{
    QPushButton *button = makeSmallButton(title);
    // The function moves into the connection and runs at each click, so whatever it refers to must
    // live as long as the button.
    QObject::connect(button, &QPushButton::clicked,
                     [text = std::move(text)] { QGuiApplication::clipboard()->setText(text()); });
    return button;
}

// Without a ground of its own, which would cover the round corners of a popover.
InspectorFooter::InspectorFooter(const QString &note, std::initializer_list<QWidget *> controls)
    : BNThemedView(Color::popoverBackground.withAlpha(0), Qt::TopEdge),
      m_note(new ElidedLabel(note, Font::caption(), Color::tertiaryLabel))
{
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(12, Metric::gap, Metric::gap, Metric::gap);
    row->setSpacing(Metric::gap);
    // The note alone stretches and takes the spare width, which keeps the controls at the right.
    row->addWidget(m_note, 1);
    for (QWidget *control : controls)
        row->addWidget(control, 0, Qt::AlignBottom);
}

void InspectorFooter::setNote(const QString &note) { m_note->setText(note); }

void stackFlush(QWidget *parent, std::initializer_list<QWidget *> widgets)
{
    // The layout installs itself on the parent, which may not have one yet, and the widgets become
    // the parent's children.
    auto *column = new QVBoxLayout(parent);
    column->setContentsMargins({});
    column->setSpacing(0);
    for (QWidget *widget : widgets)
        column->addWidget(widget);
}
