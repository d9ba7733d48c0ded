#include "ui/feedback/ErrorBannerView.h"

#include "ui/Labels.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/controls/MessageLabel.h"

#include <QBoxLayout>
#include <QPainter>
#include <QToolButton>

using namespace DesignTokens;

ErrorBannerView::ErrorBannerView(QWidget *parent)
    : QWidget(parent),
      m_message(new MessageLabel(Font::smallMedium())),
      m_detail(new MessageLabel(Font::caption(), Color::secondaryLabel))
{
    setAccessibleName("Query error");
    auto *texts = new QVBoxLayout;
    texts->setSpacing(4);
    texts->setContentsMargins(0, 2, 0, 2);
    texts->addWidget(m_message);
    texts->addWidget(m_detail);
    auto *icon = new QVBoxLayout;
    icon->setContentsMargins(0, 2, 0, 0);
    icon->addWidget(new SymbolView("xmark.circle.fill", Color::systemRed), 0, Qt::AlignTop);
    QToolButton *dismiss = makeSymbolButton("xmark", "Dismiss", 20, 12);
    connect(dismiss, &QToolButton::clicked, this, [this] {
        hide();
        emit dismissed();
    });

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(12, 6, 8, 6);
    row->setSpacing(Metric::gap);
    row->addLayout(icon);
    row->addLayout(texts, 1);
    row->addWidget(dismiss, 0, Qt::AlignTop);
    hide();
}

void ErrorBannerView::showError(const QString &message, const QString &detail)
{
    m_message->setText(errorExcerpt(message));
    m_detail->setText(errorExcerpt(detail));
    // A server points at the place of a mistake with a "^" in the line below.
    m_message->setFont(message.contains('^') ? Font::monoSmall() : Font::smallMedium());
    m_detail->setFont(detail.contains('^') ? Font::monoCaption() : Font::caption());
    m_detail->setHidden(detail.isEmpty());
    // The one place in the banner that the keyboard reaches, so there a screen reader tells the error.
    findChild<QToolButton *>()->setAccessibleDescription(
        (errorExcerpt(message) + '\n' + errorExcerpt(detail)).trimmed());
    show();
}

void ErrorBannerView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), Color::controlBackground, Color::controlBackground, Metric::controlRadius);
    Look::drawPanel(painter, rect(), Color::systemRed.withAlpha(0.08), Color::systemRed.withAlpha(0.3),
                    Metric::controlRadius);
}
