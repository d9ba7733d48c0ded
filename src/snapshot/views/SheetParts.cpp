#include "snapshot/views/SheetParts.h"

#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/CopyButton.h"
#include "ui/controls/MessageLabel.h"

using namespace DesignTokens;

QWidget *makeSheetHeading(const QString &symbolName, const QString &title, const QString &subtitle)
{
    QVBoxLayout *texts = flushColumn();
    texts->setSpacing(2);
    texts->addWidget(new ElidedLabel(title, Font::system(16, QFont::DemiBold)));
    texts->addWidget(new ElidedLabel(subtitle, Font::body(), Color::secondaryLabel));

    auto *heading = new QWidget;
    auto *row = new QHBoxLayout(heading);
    row->setContentsMargins(0, 0, 0, 16);
    row->setSpacing(12);
    row->addWidget(new SymbolView(symbolName, Color::accent, 24));
    row->addLayout(texts, 1);
    return heading;
}

SymbolNote::SymbolNote(const QString &symbolName, const QString &text, DynamicColor color, const QFont &font)
    : m_label(new Label(text, font, color))
{
    auto *mark = new SymbolView(symbolName, color, 14);
    mark->setFixedHeight(QFontMetrics(font).height());
    QHBoxLayout *row = flushRow(this);
    row->setSpacing(6);
    row->addWidget(mark, 0, Qt::AlignTop);
    row->addWidget(m_label, 1);
}

Callout::Callout(const QString &symbolName, DynamicColor color, QWidget *parent)
    : Card(color.withAlpha(0.08), color.withAlpha(0.3), parent),
      m_title(new Label({}, Font::bodySemibold())),
      m_excerpt(new MessageLabel(Font::small(), Color::secondaryLabel))
{
    QVBoxLayout *texts = flushColumn();
    texts->setSpacing(4);
    texts->addWidget(m_title);
    texts->addWidget(m_excerpt);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(12, 10, 10, 10);
    row->setSpacing(Metric::gap);
    row->addWidget(new SymbolView(symbolName, color), 0, Qt::AlignTop);
    row->addLayout(texts, 1);
    hide();
}

void Callout::setMessage(const QString &title, const std::optional<QString> &message)
{
    m_title->setText(title);
    m_excerpt->setText(errorExcerpt(message.value_or(QString())));
    setVisible(message.has_value());
}

ErrorCallout::ErrorCallout(QWidget *parent) : Callout("exclamationmark.octagon.fill", Color::systemRed, parent)
{
    auto *copy = new CopyButton("Copy Error", [this] { return m_message; });
    copy->setAutoDefault(false);
    layout()->addWidget(copy);
    layout()->setAlignment(copy, Qt::AlignTop);
}

void ErrorCallout::setError(const QString &title, const std::optional<QString> &message)
{
    m_message = message.value_or(QString());
    setMessage(title, message);
}
