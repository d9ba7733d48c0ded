#include "ui/overlays/KeyablePanel.h"

#include "ui/FocusOrder.h"
#include "ui/controls/SecondClick.h"
#include "ui/look/BNThemedView.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPaintEvent>
#include <QPainter>

using namespace DesignTokens;

/// Below menus, toolbar and tab bar.
static constexpr int highestPlace = 120;

KeyablePanel::KeyablePanel(QWidget *content, QWidget *window, int lift)
    : QWidget(window),
      m_content(content),
      m_lift(lift),
      m_previousFocus(window->focusWidget())
{
    // One that takes another's place gives the keyboard back to where that had it from.
    for (const QWidget *holder = m_previousFocus; holder; holder = holder->parentWidget()) {
        if (const auto *replaced = qobject_cast<const KeyablePanel *>(holder))
            m_previousFocus = replaced->m_previousFocus;
    }
    setAttribute(Qt::WA_NoMousePropagation);
    content->setParent(this);
    content->setAttribute(Qt::WA_NoMousePropagation);
    window->installEventFilter(this);
    // Queued: a sheet that closes hands the keyboard on in more than one step.
    connect(qApp, &QApplication::focusChanged, this, &KeyablePanel::dismissIfKeyboardLeft, Qt::QueuedConnection);
    coverWindow();
    show();
    content->setFocus();
}

void KeyablePanel::dismiss()
{
    if (isHidden())
        return;
    // A tab may have come up beneath in place of the one that had it.
    handOverKeyboard(this, [this] {
        return m_previousFocus && m_previousFocus->isVisible() ? m_previousFocus.get() : parentWidget();
    });
    hide();
    deleteLater();
}

QWidget *KeyablePanel::makeSearchBar(QLineEdit *field, const QString &placeholder, QWidget *accessory)
{
    field->setPlaceholderText(placeholder);
    field->setAccessibleName(QString(placeholder).remove("..."));
    field->setFont(Font::title());
    field->setFrame(false);
    QPalette clear;
    clear.setColor(QPalette::Base, Qt::transparent);
    field->setPalette(clear);

    auto *bar = new BNThemedView(Color::clear, Qt::BottomEdge);
    bar->setFixedHeight(52);
    auto *row = new QHBoxLayout(bar);
    row->setContentsMargins(16, 0, 12, 1);
    row->setSpacing(Metric::gap);
    row->addWidget(new SymbolView("magnifyingglass", Color::tertiaryLabel));
    row->addWidget(field, 1);
    if (accessory)
        row->addWidget(accessory);
    return bar;
}

bool KeyablePanel::event(QEvent *event)
{
    // With Ctrl too it means the choice here, and never runs what lies behind.
    if (event->type() == QEvent::ShortcutOverride && isReturn(*static_cast<QKeyEvent *>(event))) {
        event->accept();
        return true;
    }
    return QWidget::event(event);
}

bool KeyablePanel::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Resize)
        coverWindow();
    return false;
}

void KeyablePanel::paintEvent(QPaintEvent *event)
{
    QPainter painter(this);
    // Typing changes only the inside, where blending the shadow and the round corners anew would be the main cost.
    if (m_content->geometry().adjusted(0, Metric::gap, 0, -Metric::gap).contains(event->rect()))
        return painter.fillRect(event->rect(), Color::popoverBackground);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRect panel = m_content->geometry().adjusted(-1, -1, 1, 1);
    Look::drawShadow(painter, panel, Metric::panelRadius);
    Look::drawPanel(painter, panel, Color::popoverBackground, Color::panelBorder, Metric::panelRadius);
}

void KeyablePanel::mousePressEvent(QMouseEvent *) { dismiss(); }

void KeyablePanel::coverWindow()
{
    setGeometry(parentWidget()->rect());
    const int wanted = std::max(highestPlace, height() / 2 - m_lift - m_content->height());
    const int lowest = std::max(0, height() - m_content->height() - Metric::gap);
    m_content->move((width() - m_content->width()) / 2, std::min(wanted, lowest));
}

void KeyablePanel::dismissIfKeyboardLeft()
{
    for (const QWidget *holder = QApplication::focusWidget(); holder; holder = holder->parentWidget()) {
        if (holder == this || qobject_cast<const QDialog *>(holder))
            return;
        if (holder == parentWidget())
            return dismiss();
    }
}
