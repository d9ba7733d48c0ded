/*
 * Lays out a footer of fixed height with a clear ground, its note at the left and its controls at
 * the right.
 */
#include "inspectors/InspectorFooter.h"

#include "ui/Labels.h"

#include <QBoxLayout>

using namespace DesignTokens;

InspectorFooter::InspectorFooter(const QString &note, std::initializer_list<QWidget *> controls)
    : BNThemedView(Color::clear, Qt::TopEdge),
      m_note(new ElidedLabel(note, Font::caption(), Color::tertiaryLabel))
{
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(12, Metric::gap, Metric::gap, Metric::gap);
    row->setSpacing(Metric::gap);
    // Only the note has a stretch, so it gets the spare width and the controls keep their size.
    row->addWidget(m_note, 1);
    for (QWidget *control : controls)
        row->addWidget(control, 0, Qt::AlignBottom);
}

void InspectorFooter::setNote(const QString &note) { m_note->setText(note); }
