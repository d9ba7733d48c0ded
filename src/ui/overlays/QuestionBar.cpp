#include "ui/overlays/QuestionBar.h"

#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/controls/SecondClick.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/overlays/SheetShade.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QStyle>
#include <QToolButton>

using namespace DesignTokens;

static QPointer<QuestionBar> theOne;

QuestionBar *QuestionBar::shared() { return theOne; }

QuestionBar::QuestionBar(QWidget *place)
    : QWidget(place),
      m_place(place),
      m_headline(new ElidedLabel({}, Font::smallMedium())),
      m_detail(new ElidedLabel({}, Font::small(), Color::secondaryLabel)),
      m_further(new Label({}, Font::caption(), Color::secondaryLabel)),
      m_open(makeSmallButton("Show…")),
      m_refuse(makeSymbolButton("xmark", {}, 20, 12))
{
    theOne = this;
    hide();
    setAttribute(Qt::WA_TranslucentBackground, Look::canBlendWindows());
    setAttribute(Qt::WA_ShowWithoutActivating);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(Metric::gap, 2, 4, 2);
    row->setSpacing(Metric::gap);
    row->addWidget(new SymbolView("exclamationmark.triangle.fill", Color::systemOrange));
    row->addWidget(m_headline);
    row->addWidget(m_detail);
    row->addWidget(m_further);
    row->addWidget(m_open);
    row->addWidget(m_refuse);
    for (QAbstractButton *button : findChildren<QAbstractButton *>()) {
        button->setFocusPolicy(Qt::TabFocus); // a click leaves the keyboard where it is
        ignoreSecondClick(button);
    }
    connect(m_open, &QPushButton::clicked, this, [this] { answer([](const Waiting &first) { first.open(); }); });
    connect(m_refuse, &QToolButton::clicked, this,
            [this] { answer([](const Waiting &first) { first.sheet->reject(); }); });

    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *before, QWidget *now) {
        if (isAncestorOf(now) && !isAncestorOf(before))
            m_focusBefore = before;
    });
    connect(
        qApp, &QGuiApplication::focusWindowChanged, this,
        [this] {
            if (isWindow() && isVisible())
                settle(); // it may lie over the main window
        },
        Qt::QueuedConnection);
    place->installEventFilter(this);
    connect(place, &QObject::destroyed, this, [this] { delete this; }); // it need not lie there
}

void QuestionBar::add(Waiting waiting)
{
    QDialog *sheet = waiting.sheet;
    // What is only to be read hides no question.
    const auto place = waiting.isNotice ? m_waiting.end() : std::ranges::find_if(m_waiting, &Waiting::isNotice);
    m_waiting.insert(place, std::move(waiting));
    connect(sheet, &QDialog::finished, this, [this, sheet] { remove(sheet); });
    // With a file dialog go all that wait for it. If each of them came first for an instant, the desktop might leave an empty
    // window behind.
    connect(sheet, &QObject::destroyed, this, &QuestionBar::forget);
    connect(sheet, &QObject::destroyed, this, &QuestionBar::showFirst, Qt::QueuedConnection);
    showFirst();
}

bool QuestionBar::forget(const QObject *sheet)
{
    return m_waiting.removeIf([sheet](const Waiting &each) { return each.sheet == sheet; }) > 0;
}

void QuestionBar::remove(const QObject *sheet)
{
    if (forget(sheet))
        showFirst();
}

bool QuestionBar::openOwn()
{
    const auto found = std::ranges::find_if(m_waiting, &QString::isEmpty, &Waiting::request);
    if (found == m_waiting.end())
        return false;
    const Waiting own = *found;
    remove(own.sheet);
    own.open();
    return true;
}

void QuestionBar::answer(const std::function<void(const Waiting &)> &action)
{
    if (m_waiting.isEmpty() || !m_sinceShown.hasExpired(reactionTime.count()))
        return;
    handOverKeyboard(this, [this] { return m_focusBefore; });
    const Waiting first = m_waiting.first();
    remove(first.sheet);
    action(first);
}

// What is shown

void QuestionBar::showFirst()
{
    if (m_waiting.isEmpty()) {
        m_place->setMinimumHeight(0);
        return hide();
    }
    const auto &[sheet, request, isNotice, open] = m_waiting.first();
    const QString headline = request.isEmpty() ? sheet->windowTitle() : request;
    if (!isVisible() || headline != m_headline->text())
        m_sinceShown.start();
    m_headline->setText(headline);
    m_detail->setText(request.isEmpty() ? sheet->accessibleDescription() : sheet->windowTitle());
    m_further->setText(QString("%1 more").arg(m_waiting.size() - 1));
    m_further->setVisible(m_waiting.size() > 1);
    m_refuse->setToolTip(request.isEmpty() ? "Close" : "Refuse");
    m_refuse->setAccessibleName(m_refuse->toolTip());
    // Only there does the keyboard come, and with it a screen reader.
    m_open->setAccessibleDescription(m_headline->text() + '\n' + m_detail->text());
    settle();
}

/// Wayland lets no window appear without the keyboard, and tells of none whether it is covered.
static bool isInSight(const QWidget *window)
{
    return window->isVisible() && !window->isMinimized()
        && (QApplication::activeWindow() || QGuiApplication::platformName() != u"xcb");
}

void QuestionBar::settle()
{
    QWidget *window = m_place->window();
    if (isInSight(window)) {
        if (parentWidget() != window) {
            setParent(window);
            window->installEventFilter(this);
        }
        m_place->setMinimumHeight(sizeHint().height()); // where the desktop shows the menus elsewhere
        lieIn({ m_place->mapTo(window, QPoint()), m_place->size() });
        show();
        QWidget *sheet = topmostSheetIn(window);
        sheet ? stackUnder(sheet) : raise();
        QApplication::alert(window);
    } else if (!isWindow() || !isVisible()) {
        setParent(nullptr, Qt::Dialog | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
        lieIn(screen()->availableGeometry().marginsRemoved(QMargins() + 2 * Metric::gap));
        show();
    }
}

/// At the right end, and at the top if there is height to spare.
void QuestionBar::lieIn(const QRect &room)
{
    m_headline->setMinimumWidth(0);
    const int wantedWidth = sizeHint().width();
    const int excess = qMax(0, wantedWidth - room.width());
    // The detail gives way first.
    m_headline->setMinimumWidth(m_headline->sizeHint().width() - qMax(0, excess - m_detail->sizeHint().width()));
    const QSize size(wantedWidth - excess, sizeHint().height());
    setGeometry(room.right() + 1 - size.width(), room.top(), size.width(), size.height());
}

void QuestionBar::refuseUnseen()
{
    if (m_place->isVisible())
        return;
    for (const Waiting &each : QList(m_waiting))
        each.sheet->reject();
}

bool QuestionBar::eventFilter(QObject *watched, QEvent *event)
{
    if (watched == m_place && event->type() == QEvent::Resize && isVisible() && !isWindow())
        settle();
    if (watched != m_place && event->type() == QEvent::Close) // which the window may yet refuse
        QMetaObject::invokeMethod(this, &QuestionBar::refuseUnseen, Qt::QueuedConnection);
    return false;
}

void QuestionBar::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), Color::windowBackground, Color::windowBackground, Metric::controlRadius);
    Look::drawPanel(painter, rect(), Color::systemOrange.withAlpha(0.08), Color::systemOrange.withAlpha(0.3),
                    Metric::controlRadius);
}
