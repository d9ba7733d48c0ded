#include "settings/form/SettingsForm.h"

#include "ui/look/BNThemedView.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/WrappingLabel.h"

using namespace DesignTokens;

static constexpr int rowHeight = 41;

static QWidget *layOut(QBoxLayout *layout, const QWidgetList &widgets)
{
    layout->setSpacing(Metric::gap);
    for (QWidget *widget : widgets)
        widget ? layout->addWidget(widget) : layout->addStretch();
    return layout->parentWidget();
}

QWidget *makeRow(const QWidgetList &widgets) { return layOut(flushRow(new QWidget), widgets); }

QWidget *makeColumn(const QWidgetList &widgets) { return layOut(flushColumn(new QWidget), widgets); }

SettingsCard::SettingsCard(const QString &title) : QGroupBox(title), m_rows(flushColumn(this))
{
    m_rows->setContentsMargins(14, 3, 14, 3);
}

QWidget *SettingsCard::addRow(const QWidgetList &widgets)
{
    auto *row = new BNThemedView(Color::clear, m_rows->count() ? Qt::TopEdge : Qt::Edges());
    QHBoxLayout *layout = flushRow(row);
    layout->setContentsMargins(0, 7, 0, 6);
    layout->addStrut(rowHeight - 13);
    m_rows->addWidget(layOut(layout, widgets));
    return row;
}

QWidget *SettingsCard::addRow(const QString &title, const QWidgetList &controls)
{
    if (controls.first()->accessibleName().isEmpty())
        controls.first()->setAccessibleName(title);
    auto *label = new Label(title);
    label->setFixedHeight(Metric::controlHeight);
    QWidget *row = addRow(QWidgetList { label, nullptr } + controls);
    row->layout()->setAlignment(label, Qt::AlignTop);
    return row;
}

QWidget *SettingsCard::addDetail(const QWidgetList &widgets)
{
    QWidget *row = makeRow(widgets);
    row->setContentsMargins(0, 0, 0, Metric::gap);
    m_rows->addWidget(row);
    return row;
}

SettingsForm::SettingsForm() : m_cards(flushColumn(this))
{
    m_cards->setSpacing(Metric::sectionGap);
    m_cards->addStretch(1);
}

SettingsCard *SettingsForm::addCard(const QString &title)
{
    auto *card = new SettingsCard(title);
    add(card);
    return card;
}

void SettingsForm::add(QWidget *widget) { m_cards->insertWidget(m_cards->count() - 1, widget); }

ChangingView::ChangingView() { flushColumn(this); }

void ChangingView::setContent(QWidget *content)
{
    if (QWidget *old = std::exchange(m_content, content)) {
        old->hide();
        old->deleteLater();
    }
    if (content) {
        layout()->addWidget(content);
        content->show();
    }
}

Label *makeNote(const QString &text, DynamicColor color)
{
    auto *note = new WrappingLabel(text, Font::caption(), color);
    note->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    return note;
}

QWidget *makeNote(const QString &symbolName, const QString &text, DynamicColor color)
{
    Label *note = makeNote(text, color);
    note->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return makeRow({ new SymbolView(symbolName, color, 14), note });
}

Label *makeLiteral(const QString &text, const QFont &font, DynamicColor color)
{
    Label *literal = makeNote(text, color);
    literal->setFont(font);
    literal->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return literal;
}
