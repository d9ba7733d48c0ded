#include "ui/feedback/EmptyStateView.h"

#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"

#include <QBoxLayout>
#include <QPushButton>

using namespace DesignTokens;

EmptyStateView::EmptyStateView(const QString &symbolName, const QString &title, const QString &subtitle,
                               const QString &primaryTitle, const QString &secondaryTitle, QWidget *parent)
    : QWidget(parent),
      m_symbol(new QWidget)
{
    QVBoxLayout *symbolColumn = flushColumn(m_symbol);
    symbolColumn->setContentsMargins(0, 0, 0, 12);
    symbolColumn->addWidget(new SymbolView(symbolName, Color::tertiaryLabel, 32));

    auto *column = new QVBoxLayout(this);
    column->setSpacing(0);
    const auto addText = [column](Label *label, int spaceAbove) {
        label->setAlignment(Qt::AlignCenter);
        label->setWordWrap(true);
        column->addSpacing(spaceAbove);
        column->addWidget(label);
    };
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(Metric::gap);
    const auto addButton = [this, buttons](const QString &text, void (EmptyStateView::*action)()) {
        if (text.isEmpty())
            return;
        auto *button = new QPushButton(text);
        button->setDefault(action == &EmptyStateView::primaryAction);
        connect(button, &QPushButton::clicked, this, action);
        buttons->addWidget(button);
    };

    column->addStretch(10);
    column->addWidget(m_symbol, 0, Qt::AlignHCenter);
    auto *titleLabel = new Label(title, Font::bodyMedium(), Color::secondaryLabel);
    addText(titleLabel, 0);
    m_title = titleLabel;
    auto *subtitleLabel = new Label(subtitle, Font::caption(), Color::tertiaryLabel);
    addText(subtitleLabel, 4);
    m_subtitle = subtitleLabel;
    column->addSpacing(16);
    column->addLayout(buttons);
    column->addStretch(12);

    buttons->addStretch();
    addButton(secondaryTitle, &EmptyStateView::secondaryAction);
    addButton(primaryTitle, &EmptyStateView::primaryAction);
    buttons->addStretch();
}

void EmptyStateView::setTexts(const QString &title, const QString &subtitle)
{
    m_title->setText(title);
    m_subtitle->setText(subtitle);
}

void EmptyStateView::setSubtitleHTML(const QString &html)
{
    m_subtitle->setTextFormat(Qt::RichText);
    m_subtitle->setText(html);
}

void EmptyStateView::resizeEvent(QResizeEvent *)
{
    // Where there is too little room for all, the symbol would lie over the words.
    const int symbolHeight = m_symbol->isHidden() ? m_symbol->sizeHint().height() : 0;
    m_symbol->setVisible(layout()->totalMinimumHeightForWidth(width()) + symbolHeight <= height());
}
