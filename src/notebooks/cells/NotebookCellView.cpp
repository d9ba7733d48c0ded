#include "notebooks/cells/NotebookCellView.h"

#include "editor/text/DocumentText.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/controls/Card.h"
#include "ui/controls/SecondClick.h"

#include <QAbstractTextDocumentLayout>
#include <QGraphicsOpacityEffect>
#include <QPainter>
#include <QPlainTextEdit>
#include <QTextBlock>
#include <QToolButton>

using namespace DesignTokens;

namespace {

constexpr int gutterWidth = 44;
constexpr int cardInset = 4;
constexpr int lowestCard = 56;
constexpr int highestCard = 500;

}

NotebookCellView::NotebookCellView(const NotebookCell &cell, QPlainTextEdit *editor)
    : m_cellId(cell.id),
      m_editor(editor),
      m_stateIcon(makeSymbolButton("play.fill", {}, 30)),
      m_numberLabel(new Label("00", Font::monospaced(10, QFont::Medium), Color::tertiaryLabel)),
      m_editorCard(makeCard()),
      m_cardRow(flushRow(m_editorCard)),
      m_toolbar(new QWidget),
      m_column(flushColumn())
{
    m_stateIcon->setFocusPolicy(Qt::NoFocus);
    ignoreSecondClick(m_stateIcon);
    auto *gutter = new QWidget;
    gutter->setFixedWidth(gutterWidth);
    QVBoxLayout *gutterColumn = flushColumn(gutter);
    gutterColumn->addSpacing(6);
    gutterColumn->addWidget(m_stateIcon, 0, Qt::AlignHCenter);
    gutterColumn->addWidget(m_numberLabel, 0, Qt::AlignHCenter);

    flushRow(m_toolbar)->setSpacing(2);
    QSizePolicy keepsItsRoom(QSizePolicy::Fixed, QSizePolicy::Fixed);
    keepsItsRoom.setRetainSizeWhenHidden(true);
    m_toolbar->setSizePolicy(keepsItsRoom);
    connect(addToolButton("trash", "Delete cell"), &QToolButton::clicked, this, &NotebookCellView::deleteRequested);

    m_cardRow->setContentsMargins(cardInset, cardInset, cardInset, cardInset);
    m_cardRow->addWidget(m_editor, 1);
    m_cardRow->addWidget(m_toolbar, 0, Qt::AlignTop);
    m_toolbar->hide();
    m_column->addWidget(m_editorCard);

    QHBoxLayout *row = flushRow(this);
    row->setContentsMargins(glowExtent, glowExtent, glowExtent, glowExtent);
    row->setSpacing(12);
    row->addWidget(gutter, 0, Qt::AlignTop);
    row->addLayout(m_column, 1);

    loadText(*m_editor, cell.source);
    // Where one goes on typing: behind "SELECT * FROM ", but before the line feed of "db.".
    const qsizetype caret = cell.source.size() - (cell.type == CellType::mongoShell && cell.source.endsWith('\n'));
    selectRange(*m_editor, caret, caret);
    connect(m_editor, &QPlainTextEdit::textChanged, this, [this] {
        fitEditor();
        emit sourceChanged(wholeText(*m_editor->document()));
    });
    // For a new font. Queued, because measuring lays out, and this comes from the middle of that.
    connect(m_editor->document()->documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
            &NotebookCellView::fitEditor, Qt::QueuedConnection);

    m_glow.setStartValue(0.0);
    m_glow.setEndValue(1.0);
    m_glow.setDuration(180);
    connect(&m_glow, &QVariantAnimation::valueChanged, this, [this] {
        const QRect card = m_editorCard->geometry();
        const int corner = Metric::panelRadius;
        update(QRegion(card.adjusted(-glowExtent, -glowExtent, glowExtent, glowExtent))
               - card.adjusted(corner, corner, -corner, -corner));
    });

    auto *fading = new QGraphicsOpacityEffect;
    fading->setOpacity(0);
    m_toolbar->setGraphicsEffect(fading);
    m_toolbarOpacity.setDuration(120);
    connect(&m_toolbarOpacity, &QVariantAnimation::valueChanged, fading,
            [fading](const QVariant &opacity) { fading->setOpacity(opacity.toDouble()); });
    connect(&m_toolbarOpacity, &QVariantAnimation::finished, this,
            [this, fading] { m_toolbar->setVisible(fading->opacity() > 0); });
}

Card *NotebookCellView::makeCard()
{
    // The colour of editors and grids, which paint their own ground.
    auto *card = new Card(Color::textBackground, Color::separator);
    card->setRadius(Metric::panelRadius);
    return card;
}

void NotebookCellView::setDisplayNumber(qsizetype number)
{
    m_numberLabel->setText(QString::number(number).rightJustified(2, '0'));
    m_editor->setAccessibleName(QString("Cell %1").arg(number));
}

void NotebookCellView::setFocused(bool isFocused)
{
    if (std::exchange(m_isFocused, isFocused) == isFocused)
        return;
    m_editorCard->setColors(Color::textBackground, isFocused ? Color::accentBorder : Color::separator);
    m_numberLabel->setColor(isFocused ? Color::secondaryLabel : Color::tertiaryLabel);
    fadeToolbar(isFocused || underMouse());
    m_glow.setDirection(isFocused ? QAbstractAnimation::Forward : QAbstractAnimation::Backward);
    m_glow.start();
    updateStateIcon();
}

void NotebookCellView::takeKeyboard() { m_editor->setFocus(); }

void NotebookCellView::fitToWidth(int width)
{
    // The editor's lines break by its width, so that comes first.
    const auto layOut = [this] {
        m_cardRow->activate();
        layout()->activate();
    };
    resize(width, height());
    layOut();
    fitEditor();
    layOut();
    resize(width, hasHeightForWidth() ? heightForWidth(width) : sizeHint().height());
}

int NotebookCellView::estimatedHeight(const NotebookCell &cell)
{
    const auto card = std::clamp<qsizetype>(19 * cell.source.count('\n') + 47, lowestCard, highestCard);
    return 2 * glowExtent + int(card) + (cell.result ? 240 : 0) + (cell.result && cell.chart ? 256 : 0);
}

QToolButton *NotebookCellView::addToolButton(const QString &symbolName, const QString &toolTip)
{
    QToolButton *button = makeSymbolButton(symbolName, toolTip, 22, 13);
    button->setFocusPolicy(Qt::TabFocus);
    static_cast<QBoxLayout *>(m_toolbar->layout())->insertWidget(0, button);
    return button;
}

void NotebookCellView::addBesideEditor(QWidget *widget) { m_cardRow->insertWidget(0, widget, 1); }

void NotebookCellView::addBelowCard(QWidget *widget) { m_column->addWidget(widget); }

bool NotebookCellView::event(QEvent *event)
{
    if (event->type() == QEvent::Enter || event->type() == QEvent::Leave)
        fadeToolbar(m_isFocused || event->type() == QEvent::Enter);
    return QWidget::event(event);
}

void NotebookCellView::paintEvent(QPaintEvent *)
{
    const double strength = m_glow.currentValue().toDouble();
    if (strength == 0)
        return;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    for (int ring = 0; ring < glowExtent; ++ring) {
        const double distance = ring + 0.5;
        const double radius = Metric::panelRadius + distance;
        painter.setPen(Color::accent.withAlpha(0.1 * strength * (glowExtent - ring) / glowExtent));
        painter.drawRoundedRect(QRectF(m_editorCard->geometry()).adjusted(-distance, -distance, distance, distance),
                                radius, radius);
    }
}

void NotebookCellView::fadeToolbar(bool isShown)
{
    const double opacity = m_toolbarOpacity.currentValue().toDouble();
    m_toolbarOpacity.stop();
    m_toolbarOpacity.setKeyValues({ { 0, opacity }, { 1, isShown ? 1.0 : 0.0 } });
    if (isShown)
        m_toolbar->show();
    m_toolbarOpacity.start();
}

void NotebookCellView::fitEditor()
{
    if (m_editor->isHidden())
        return;
    // While lines wrap, that bar would still show until the next events, and count below.
    const bool wraps = m_editor->lineWrapMode() != QPlainTextEdit::NoWrap;
    m_editor->setHorizontalScrollBarPolicy(wraps ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded);
    const QTextDocument *text = m_editor->document();
    double height = 2 * cardInset + m_editor->height() - m_editor->viewport()->height() + Metric::gap + 2;
    for (QTextBlock block = text->begin(); block.isValid() && height <= highestCard; block = block.next())
        height += text->documentLayout()->blockBoundingRect(block).height();
    m_editor->setVerticalScrollBarPolicy(height > highestCard ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAlwaysOff);
    m_editor->setFixedHeight(int(std::clamp<double>(height, lowestCard, highestCard)) - 2 * cardInset);
}
