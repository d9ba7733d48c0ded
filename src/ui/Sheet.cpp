#include "ui/Sheet.h"

#include "ui/Labels.h"
#include "ui/Look.h"
#include "ui/Symbols.h"

#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QVBoxLayout>
#include <QWindow>

using namespace DesignTokens;

namespace {

class Shade final : public QWidget {
public:
    explicit Shade(QWidget *window) : QWidget(window)
    {
        // Larger than any window can become while the sheet is open.
        resize(window->screen()->virtualSize().expandedTo(window->size()));
        show();
        raise();
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter(this).fillRect(rect(), QColor(0, 0, 0, DynamicColor::darkAppearance ? 120 : 64));
    }
};

}

Sheet::Sheet(const QString &title, QWidget *window) : QDialog(window, Qt::Dialog | Qt::FramelessWindowHint)
{
    setWindowTitle(title);
    setAttribute(Qt::WA_TranslucentBackground, Look::canBlendWindows());
    setAttribute(Qt::WA_DeleteOnClose);

    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(Metric::sheetPadding, Metric::sheetPadding, Metric::sheetPadding, Metric::sheetPadding);
    layout->setSpacing(16);
    m_titleLine = new QHBoxLayout;
    if (!title.isEmpty())
        m_titleLine->addWidget(new ElidedLabel(title, Font::system(16, QFont::DemiBold)), 1);
    layout->addLayout(m_titleLine);
    m_content = new QVBoxLayout;
    m_content->setSpacing(12);
    layout->addLayout(m_content, 1);
    m_buttons = new QHBoxLayout;
    m_buttons->setSpacing(Metric::gap);
    m_buttons->addStretch();
    layout->addSpacing(4);
    layout->addLayout(m_buttons);
}

Sheet::~Sheet() { delete m_shade; }

void Sheet::addTitleControl(QWidget *control) { m_titleLine->addWidget(control); }

QPushButton *Sheet::addButton(const QString &text)
{
    auto *button = new QPushButton(text);
    button->setAutoDefault(false);
    m_buttons->addWidget(button);
    return button;
}

QPushButton *Sheet::addDefaultButton(const QString &text)
{
    QPushButton *button = addButton(text);
    button->setDefault(true);
    return button;
}

QPushButton *Sheet::addSideButton(const QString &text)
{
    auto *button = new QPushButton(text);
    button->setAutoDefault(false);
    m_buttons->insertWidget(0, button);
    return button;
}

void Sheet::addSideNote(QWidget *note) { m_buttons->insertWidget(1, note); }

Sheet *Sheet::alert(const QString &symbolName, const QString &title, const QString &explanation, QWidget *window)
{
    auto *sheet = new Sheet({}, window);
    sheet->setWindowTitle(title);
    auto *row = new QHBoxLayout;
    row->setSpacing(14);
    row->addWidget(new SymbolView(symbolName, Color::systemOrange, 32), 0, Qt::AlignTop);
    auto *texts = new QVBoxLayout;
    texts->setSpacing(6);
    auto *titleLabel = new Label(title, Font::headline());
    titleLabel->setWordWrap(true);
    auto *explanationLabel = new Label(explanation, Font::body(), Color::secondaryLabel);
    explanationLabel->setWordWrap(true);
    explanationLabel->setTextInteractionFlags(Qt::TextSelectableByMouse);
    texts->addWidget(titleLabel);
    texts->addWidget(explanationLabel);
    row->addLayout(texts, 1);
    sheet->content()->addLayout(row);
    sheet->setFixedWidth(420);
    return sheet;
}

/// Qt takes the height of wrapped texts for the width of the hint, even where the width is fixed to another.
QSize Sheet::sizeHint() const { return QDialog::sizeHint().expandedTo({ minimumWidth(), 0 }).boundedTo(maximumSize()); }

void Sheet::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), Color::windowBackground, Color::controlBorder,
                    Look::windowRadius(Metric::panelRadius));
}

void Sheet::showEvent(QShowEvent *event)
{
    QDialog::showEvent(event);
    if (parentWidget() && !m_shade)
        m_shade = new Shade(parentWidget()->window());
}

void Sheet::hideEvent(QHideEvent *event)
{
    QDialog::hideEvent(event);
    delete m_shade;
}

void Sheet::mousePressEvent(QMouseEvent *) { windowHandle()->startSystemMove(); }
