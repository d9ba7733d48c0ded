#include "ui/overlays/QuestionBar.h"

#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/controls/SecondClick.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/overlays/Sheet.h"
#include "ui/overlays/StrayKeys.h"

#include <QApplication>
#include <QBoxLayout>
#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QStyle>
#include <QToolButton>

using namespace DesignTokens;

static QPointer<QuestionBar> theOne;

/// The user has turned to it, and so may answer at once.
static void openSeen(Sheet *sheet)
{
    if (!sheet->returnToOwner())
        return sheet->reject();
    sheet->openNow();
    handOnStrayKeys(sheet, {});
}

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
    connect(m_open, &QPushButton::clicked, this, [this] { answer(openSeen); });
    connect(m_refuse, &QToolButton::clicked, this, [this] { answer([](Sheet *sheet) { sheet->reject(); }); });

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

void QuestionBar::add(Sheet *sheet)
{
    // What is only to be read hides no question.
    const auto place = sheet->isNotice() ? m_sheets.end() : std::ranges::find_if(m_sheets, &Sheet::isNotice);
    m_sheets.insert(place, sheet);
    connect(sheet, &QDialog::finished, this, [this, sheet] { remove(sheet); });
    // With a file dialog go all that wait for it. If each of them came first for an instant, the desktop might leave an empty
    // window behind.
    connect(sheet, &QObject::destroyed, this, &QuestionBar::forget);
    connect(sheet, &QObject::destroyed, this, &QuestionBar::showFirst, Qt::QueuedConnection);
    showFirst();
}

bool QuestionBar::forget(const QObject *sheet)
{
    return m_sheets.removeIf([sheet](const Sheet *each) { return each == sheet; }) > 0;
}

void QuestionBar::remove(const QObject *sheet)
{
    if (forget(sheet))
        showFirst();
}

bool QuestionBar::openOwn()
{
    const auto own = std::ranges::find_if(m_sheets, [](const Sheet *sheet) { return sheet->request().isEmpty(); });
    if (own == m_sheets.end())
        return false;
    Sheet *sheet = *own;
    remove(sheet);
    openSeen(sheet);
    return true;
}

void QuestionBar::answer(void (*action)(Sheet *))
{
    if (m_sheets.isEmpty() || !m_sinceShown.hasExpired(reactionTime.count()))
        return;
    handOverKeyboard(this, [this] { return m_focusBefore; });
    Sheet *sheet = m_sheets.first();
    remove(sheet);
    action(sheet);
}

// What is shown

void QuestionBar::showFirst()
{
    if (m_sheets.isEmpty()) {
        m_place->setMinimumHeight(0);
        return hide();
    }
    const Sheet &sheet = *m_sheets.first();
    const QString &request = sheet.request();
    const QString headline = request.isEmpty() ? sheet.windowTitle() : request;
    if (!isVisible() || headline != m_headline->text())
        m_sinceShown.start();
    m_headline->setText(headline);
    m_detail->setText(request.isEmpty() ? sheet.accessibleDescription() : sheet.windowTitle());
    m_further->setText(QString("%1 more").arg(m_sheets.size() - 1));
    m_further->setVisible(m_sheets.size() > 1);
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
        Sheet *sheet = Sheet::topmostIn(window);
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
    for (Sheet *sheet : QList(m_sheets))
        sheet->reject();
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
