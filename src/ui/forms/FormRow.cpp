#include "ui/forms/FormRow.h"

#include "ui/Labels.h"
#include "ui/controls/WrappingLabel.h"

#include <QBoxLayout>

using namespace DesignTokens;

constexpr int titleWidth = 108;
constexpr int titleGap = 12;

FormRow::FormRow(const QString &title, const QWidgetList &controls) : m_message(new WrappingLabel({}, Font::caption()))
{
    auto *titleLabel = new Label(title);
    titleLabel->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    titleLabel->setFixedWidth(titleWidth);
    if (controls.first()->accessibleName().isEmpty())
        controls.first()->setAccessibleName(title);

    auto *line = new QHBoxLayout;
    line->setSpacing(Metric::gap);
    line->addWidget(titleLabel);
    line->addSpacing(titleGap - Metric::gap);
    for (QWidget *control : controls)
        line->addWidget(control);
    if (!controls.first()->sizePolicy().expandingDirections().testFlag(Qt::Horizontal))
        line->addStretch();

    m_message->setContentsMargins(titleWidth + titleGap, 0, 0, 0);
    m_message->hide();

    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(4);
    layout->addLayout(line);
    layout->addWidget(m_message);
}

void FormRow::setMessage(const QString &problem, const QString &note)
{
    m_message->setText(problem.isEmpty() ? note : problem);
    m_message->setColor(problem.isEmpty() ? Color::tertiaryLabel : Color::error);
    m_message->setHidden(m_message->text().isEmpty());
}
