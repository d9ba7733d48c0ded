/*
 * A sheet is a frameless dialog that becomes part of the window around its owner, over a shade, or
 * stays a window of its own when there is no visible one. open() either shows it or leaves it to
 * the question bar, which later calls openFromBar(). Showing goes through setVisible(), which
 * enters the window, fits the size and picks the focus; hiding deletes the shade, which gives the
 * keyboard back. After that, layout requests and resizes lead to fitToContent(), the one place
 * that decides size and position. A hidden sheet may still be waiting in the bar, so hidden does
 * not mean finished.
 */
#include "ui/overlays/Sheet.h"

#include "platform/waiting/Cause.h"
#include "ui/Commands.h"
#include "ui/InSight.h"
#include "ui/Labels.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SecondClick.h"
#include "ui/overlays/Popover.h"
#include "ui/overlays/QuestionBar.h"
#include "ui/overlays/SheetShade.h"
#include "ui/overlays/StrayKeys.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QTimer>
#include <QVBoxLayout>
#include <QWindow>

using namespace DesignTokens;

namespace {

constexpr int padding = Metric::sheetPadding;
constexpr int border = 1; // which the scroll bar would paint over
// Together with the layout's own margin of one pixel this makes the full padding, which is why
// widths further down are reckoned with 2 * padding.
constexpr int sidePadding = padding - border;
constexpr int windowMargin = 12;
constexpr int contentSpacing = 12;

// Wrapped labels make the height depend on the width. Without them heightForWidth() gives -1, so
// the size hint has to serve.
int heightAt(const QLayout *layout, int width)
{
    return layout->hasHeightForWidth() ? layout->heightForWidth(width) : layout->sizeHint().height();
}

/// Popovers and menus are too small for a sheet, and close by themselves.
QWidget *windowAround(QWidget *view)
{
    while (view && view->windowType() != Qt::Window && view->windowType() != Qt::Dialog)
        view = view->parentWidget();
    return view;
}

// Only the minimized flag is cleared, so a maximized window comes back maximized.
void bringForward(QWidget *window)
{
    if (window->isMinimized())
        window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    if (!window->isActiveWindow())
        window->activateWindow();
}

}

Sheet::Sheet(const QString &title, QWidget *owner)
    : QDialog(owner, Qt::Dialog | Qt::FramelessWindowHint),
      m_titleLine(new QHBoxLayout),
      m_scrollArea(new QScrollArea),
      m_content(new QVBoxLayout(new QWidget)),
      m_footer(new QVBoxLayout),
      m_buttons(new QHBoxLayout),
      m_owner(owner)
{
    setWindowTitle(title);
    setAccessibleName(title);
    setAttribute(Qt::WA_TranslucentBackground, Look::canBlendWindows());
    // This applies when the dialog is closed or done, not on hide(), so a sheet that is put aside
    // lives on in the bar.
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_NoMousePropagation);

    m_titleLine->setContentsMargins(sidePadding, 0, sidePadding, title.isEmpty() ? 0 : 16);
    m_titleLine->setSpacing(20);
    if (!title.isEmpty())
        m_titleLine->addWidget(new ElidedLabel(title, Font::system(16, QFont::DemiBold)), 1);

    QWidget *body = m_content->parentWidget();
    m_content->setContentsMargins({});
    m_content->setSpacing(contentSpacing);
    m_scrollArea->setFrameShape(QFrame::NoFrame);
    m_scrollArea->setFocusPolicy(Qt::NoFocus);
    // Ignored sizes count as zero in the sheet's layout. Its height is then that of everything
    // around the content, and fitToContent() adds the content's height itself.
    m_scrollArea->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    m_scrollArea->setWidgetResizable(true);
    m_scrollArea->setWidget(body);
    m_scrollArea->viewport()->setAutoFillBackground(false);
    // Has to follow setWidget(), which turns the filling on; the body would then cover the panel
    // drawn in paintEvent().
    body->setAutoFillBackground(false);
    body->installEventFilter(this);
    m_scrollArea->viewport()->installEventFilter(this);

    m_footer->setSpacing(contentSpacing);
    m_buttons->setContentsMargins(0, Metric::gap, 0, 0);
    m_buttons->setSpacing(Metric::gap);
    // The stretch stays between the two groups: ordinary buttons are appended to its right, side
    // buttons and notes are inserted to its left.
    m_buttons->addStretch();
    auto *foot = new QVBoxLayout;
    foot->setContentsMargins(sidePadding, contentSpacing, sidePadding, 0);
    foot->setSpacing(Metric::gap);
    foot->addLayout(m_footer);
    foot->addLayout(m_buttons);

    auto *layout = new QVBoxLayout(this);
    // Otherwise the layout would force its own minimum on the sheet, which could then not shrink
    // into a small window.
    layout->setSizeConstraint(QLayout::SetNoConstraint);
    layout->setContentsMargins(border, padding, border, padding);
    layout->setSpacing(0);
    layout->addLayout(m_titleLine);
    layout->addWidget(m_scrollArea, 1);
    layout->addLayout(foot);
}

// The shade is a child of the window, not of the sheet, so it would otherwise stay there and keep
// dimming.
Sheet::~Sheet() { delete m_shade; }

void Sheet::setAsker(const Asker &asker)
{
    // Queued, so that takeBack() runs later from the sheet's own event loop and not in the middle
    // of whatever reports that the asker is gone.
    m_onGone.emplace(asker.gone, [this] { QMetaObject::invokeMethod(this, &Sheet::takeBack, Qt::QueuedConnection); });
    if (!asker)
        return;
    m_request = asker.request;
    if (asker.question)
        *asker.question = m_question;
    m_requestLabel = new Label(asker.request, Font::headline());
    m_requestLabel->setWordWrap(true);
    m_content->insertWidget(0, m_requestLabel);
}

// A hidden sheet just goes, and so does a visible one without a request. A visible one with a
// request stays, so that it does not vanish under the user's hands, and says that it is over. It
// reports finished at once, and closing it reports that again, so receivers must bear a second
// signal.
void Sheet::takeBack()
{
    if (!isVisible())
        return reject();
    if (m_request.isEmpty()) {
        // Before reject(), since it records the place that the sheet takes up now.
        ignoreLateAnswer(this, QuestionBar::reactionTime);
        return reject();
    }
    m_question.reset();
    m_requestLabel->setText(m_request + "\nThis request is over, and no answer is needed any more.");
    emit finished(Rejected);
}

// The condition is asked again each time the event loop wakes, so it should be cheap. Once it
// fails, takeBack() ends the sheet.
void Sheet::goUnless(StillSo isStillSo)
{
    m_isStillSo = isStillSo;
    // Deletion after closing comes later than this signal, and a wake-up in between would take the
    // sheet back a second time.
    connect(this, &QDialog::finished, this, [this] { m_isStillSo.reset(); });
    // After whatever has happened, since anything may have changed that.
    connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::awake, this, [this] {
        // A form or notice on the screen is left to the user. An alert with a question may go
        // while visible, and whatever is hidden may go too.
        const bool isBeingUsed = isVisible() && (!m_isAlert || m_isNotice);
        if (m_isStillSo && !isBeingUsed && !(*m_isStillSo)())
            takeBack();
    });
}

void Sheet::addTitleControl(QWidget *control) { m_titleLine->addWidget(control); }

QPushButton *Sheet::addButton(const QString &text)
{
    auto *button = new QPushButton(text);
    // Qt makes buttons in a dialog auto-default, so whichever has the focus would act as the
    // default one and mislead mainButton() and keyPressEvent().
    button->setAutoDefault(false);
    ignoreSecondClick(button); // the first one may have opened the sheet
    m_buttons->addWidget(button);
    return button;
}

QPushButton *Sheet::addDefaultButton(const QString &text)
{
    QPushButton *button = addButton(text);
    button->setDefault(true);
    return button;
}

QPushButton *Sheet::addRefusingButton(const QString &text)
{
    QPushButton *button = addButton(text);
    connect(button, &QPushButton::clicked, this, &QDialog::reject);
    return button;
}

QPushButton *Sheet::addSideButton(const QString &text)
{
    auto *button = new QPushButton(text);
    button->setAutoDefault(false);
    ignoreSecondClick(button); // the first one may have turned it into "Stop"
    m_buttons->insertWidget(0, button);
    return button;
}

void Sheet::addSideNote(QWidget *note)
{
    // The stretch is no widget, so a widget in first place means a side button. From [stretch, OK]
    // comes [note, stretch, OK]; from [Stop, stretch, OK] comes [Stop, note, stretch, OK].
    const bool hasSideButton = m_buttons->itemAt(0)->widget();
    m_buttons->insertWidget(hasSideButton ? 1 : 0, note);
}

// The base gets an empty title, which leaves the title line without height; the title stands
// beside the symbol instead. The width is fixed between 420 and 720, and setVisible() and
// fitToContent() read it back as least and greatest width. Buttons are left to the caller.
Sheet *Sheet::alert(const QString &symbolName, const QString &title, const QString &explanation, QWidget *owner)
{
    auto *sheet = new Sheet({}, owner);
    sheet->m_isAlert = true;
    sheet->setWindowTitle(title);
    sheet->setAccessibleName(title);
    sheet->setAccessibleDescription(explanation);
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
    // A fingerprint or a long name cannot be wrapped.
    sheet->setFixedWidth(std::clamp(row->minimumSize().width() + 2 * padding, 420, 720));
    return sheet;
}

Sheet *Sheet::notice(const QString &symbolName, const QString &title, const QString &explanation, QWidget *window)
{
    Sheet *sheet = alert(symbolName, title, explanation, window);
    // goUnless() then leaves it alone while it is visible, as it does a form.
    sheet->m_isNotice = true;
    connect(sheet->addDefaultButton("OK"), &QPushButton::clicked, sheet, &QDialog::accept);
    return sheet;
}

// The cast holds only while each shade is made for a Sheet, as enter() does.
Sheet *Sheet::topmostIn(const QWidget *window) { return static_cast<Sheet *>(topmostSheetIn(window)); }

void Sheet::showWaiting()
{
    // A question that the bar can open comes first; only without one are the windows with open
    // sheets brought forward.
    if (QuestionBar::shared() && QuestionBar::shared()->openOwn())
        return;
    for (QWidget *window : QApplication::topLevelWidgets()) {
        if (topmostIn(window))
            bringForward(window);
    }
}

bool Sheet::isAnyFormOpen()
{
    // All widgets are searched, because a sheet that has entered a window is no longer a top-level
    // one.
    return std::ranges::any_of(QApplication::allWidgets(), [](const QWidget *widget) {
        const auto *sheet = qobject_cast<const Sheet *>(widget);
        return sheet && sheet->isVisible() && !sheet->m_isAlert;
    });
}

bool Sheet::isFormOpenFrom(const QWidget *view)
{
    // The owner is what tells where a sheet came from: its parent is the whole window once enter()
    // has run.
    return std::ranges::any_of(view->window()->findChildren<Sheet *>(), [view](const Sheet *sheet) {
        return sheet->isVisible() && !sheet->m_isAlert && view->isAncestorOf(sheet->m_owner);
    });
}

// Opening and closing

void Sheet::open()
{
    // Noted now, because openFromBar() may run much later and needs to know whether there was a
    // place to return to.
    m_wasOwnerInSight = m_owner && m_owner->isVisible();
    if (!m_request.isEmpty() || !Cause::current().isLatest())
        return waitInBar();
    QDialog::open();
    // Only a sheet that comes late needs time in which keys do not count as answers.
    giveWayToTyping(Cause::isLate() ? QuestionBar::reactionTime : std::chrono::milliseconds());
}

// Serves both a sheet that may not open yet and one that typing has put aside. Without a bar there
// is nowhere to wait, so it opens.
void Sheet::waitInBar()
{
    if (QuestionBar *bar = QuestionBar::shared())
        bar->add({ this, m_request, m_isNotice, [this] { openFromBar(); } });
    else
        QDialog::open();
}

/// Its words speak of what was seen where it was asked, and would fit what has come into that place. So that comes into
/// sight again, or the sheet goes.
void Sheet::openFromBar()
{
    // An owner that was not in sight when the sheet was asked for does not stop it: the sheet
    // opens even if bringIntoSight() fails.
    if (m_owner && !bringIntoSight(*m_owner) && m_wasOwnerInSight)
        return reject();
    QDialog::open();
    giveWayToTyping({}); // the user has turned to it
}

void Sheet::giveWayToTyping(std::chrono::milliseconds reactionTime)
{
    if (!QuestionBar::shared())
        return;
    // In a message, keys that do not answer it are stray. A sheet with a line edit expects typing
    // and is not treated so.
    const bool isMessage = (m_isAlert || Cause::isLate()) && !findChild<QLineEdit *>();
    handOnStrayKeys(this, isMessage, reactionTime, [this] {
        // Hiding comes first: it removes the shade and returns the keyboard, so that the key can
        // reach the view below.
        hide();
        waitInBar();
    });
}

void Sheet::setVisible(bool visible)
{
    // Also taken when the sheet is already visible, so that it does not enter the window and get a
    // second shade.
    if (!visible || isVisible()) {
        QDialog::setVisible(visible);
        if (!visible)
            delete m_shade;
        return;
    }
    // On first showing, the size that the caller set becomes a wish and the hard minimum is
    // lifted. An alert fixed at 420 can then be 376 wide in a window of 400, which leaves 12 on
    // each side. Later showings must skip this, since they would read the zero minimum.
    if (!m_leastSize.isValid()) {
        m_leastSize = minimumSize().expandedTo(testAttribute(Qt::WA_Resized) ? size() : QSize());
        setMinimumSize(0, 0);
    }
    QWidget *window = windowAround(parentWidget());
    if (window && window->isVisible())
        enter(window);
    // Fonts and style have to be settled before anything is measured.
    ensurePolished();
    fitToContent();
    QDialog::setVisible(true);
    fitToContent(); // some controls know their size only once they are shown
    // A control that the caller has already given the focus keeps it.
    if (focusWidget() == this)
        focusFirstControl();
}

/// Where there is nothing to fill in, that is the main button: Return would else press the one that comes first.
void Sheet::focusFirstControl()
{
    focusNextChild();
    QPushButton *main = qobject_cast<QPushButton *>(focusWidget()) ? mainButton() : nullptr;
    if (main)
        main->setFocus();
}

QPushButton *Sheet::mainButton() const
{
    const auto buttons = findChildren<QPushButton *>();
    const auto found = std::ranges::find_if(buttons, [](const QPushButton *button) {
        return button->isDefault() && button->isVisible() && button->isEnabled();
    });
    return found == buttons.end() ? nullptr : *found;
}

void Sheet::focusMainButton()
{
    QWidget *main = mainButton();
    (main ? main : this)->setFocus();
}

// Qt also moves the focus on when the control that has it is disabled or hidden. The next key
// would then act on a neighbour, so the sheet itself takes the focus. Returning true tells Qt that
// the move is done.
bool Sheet::keepFocusFromWandering()
{
    const QWidget *current = focusWidget();
    if (!current || current == this || (current->isVisible() && current->isEnabled()))
        return false;
    setFocus();
    return true;
}

/// As a part of the window, since Wayland lets no program place a window and not every window manager keeps the
/// keyboard in one.
void Sheet::enter(QWidget *window)
{
    closePopups();
    // Asked before the change of parent and set again after it, so that the caller's choice of
    // field survives.
    QWidget *firstFocus = focusWidget() ? focusWidget() : this;
    // As the window's child, the sheet would outlive an owner deeper inside that window, so it is
    // deleted along with that owner.
    if (m_owner != window)
        connect(m_owner, &QObject::destroyed, this, [this] { delete this; });
    // Made before the sheet moves in: the shade's constructor notes who has the keyboard in the
    // window, and raise() then puts the sheet above it.
    m_shade = new SheetShade(this, window);
    // Resizing and closing of the window arrive in eventFilter().
    window->installEventFilter(this);
    setParent(window, Qt::SubWindow); // Tab goes round within a subwindow
    raise();
    firstFocus->setFocus();
    if (QApplication::activeWindow() || !Cause::isLate()) // else the user has turned to another program
        bringForward(window);
    if (QuestionBar *bar = QuestionBar::shared(); bar && bar->parentWidget() == window)
        bar->stackUnder(this); // above the shade
}

// Size and place

void Sheet::fitToContent()
{
    // Until setVisible() has taken over the caller's size, a layout request must not change it.
    if (!m_leastSize.isValid())
        return;
    // Left to themselves, nested layouts learn of rows that came or went one event after the other.
    const QList<QLayout *> layouts = findChildren<QLayout *>();
    // Parents are listed before their children, so the reverse order settles inner layouts before
    // the outer ones that add them up.
    std::for_each(layouts.rbegin(), layouts.rend(), std::mem_fn(&QLayout::activate));

    const QRect whole = isWindow() ? screen()->availableGeometry() : parentWidget()->rect();
    const QRect room = whole.marginsRemoved(QMargins() + windowMargin);
    const int wantedWidth
        = std::max({ m_leastSize.width(), layout()->sizeHint().width(), m_content->sizeHint().width() + 2 * padding });
    const int width = std::min({ wantedWidth, maximumWidth(), room.width() });
    const int aroundContent = heightAt(layout(), width);
    const int contentHeight = heightAt(m_content, width - 2 * padding);
    // The content is measured at the width just chosen, because a narrower sheet wraps into more
    // lines.
    const int wantedHeight = qMin(qMax(m_leastSize.height(), aroundContent + contentHeight), maximumHeight());
    const int top = topIn(room, wantedHeight);
    // QRect::bottom() is the last row inside, hence the 1. A room of 676 that starts at 12 has its
    // bottom at 687 and ends at 688; a sheet with its top at 104 can be 584 high.
    const int height = qMin(wantedHeight, room.bottom() + 1 - top);

    // The scroll bar stands in the padding, so that the content keeps its width.
    const int leastContentHeight = m_content->hasHeightForWidth() ? contentHeight : m_content->minimumSize().height();
    // Wrapping content needs its whole height. Other content, such as a list that scrolls by
    // itself, may first shrink to its minimum.
    const bool scrolls = aroundContent + leastContentHeight > height;
    const int barWidth = scrolls ? m_scrollArea->verticalScrollBar()->sizeHint().width() : 0;
    m_scrollArea->setVerticalScrollBarPolicy(scrolls ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAlwaysOff);
    m_scrollArea->setHorizontalScrollBarPolicy(width == room.width() ? Qt::ScrollBarAsNeeded : Qt::ScrollBarAlwaysOff);
    // The right margin gives back what the bar takes from the viewport, so the content is width -
    // 2 * padding wide either way, just as it was measured above.
    m_scrollArea->widget()->setContentsMargins(sidePadding, 0, sidePadding - barWidth, 0);

    const QRect before = geometry();
    resize(width, height);
    if (!isWindow())
        move(room.left() + (room.width() - width) / 2, top);
    layout()->activate();
    QEvent layOutContent(QEvent::LayoutRequest);
    // The scroll area lays out its body now instead of at a later event, so the old arrangement is
    // not seen at the new size.
    QCoreApplication::sendEvent(m_scrollArea, &layOutContent);
    update();
    // The shade paints the sheet's shadow, which has to follow it.
    if (m_shade && geometry() != before)
        m_shade->update();
}

/// A third of the free height lies above. A sheet that grows later does so downwards for as long as there is room.
int Sheet::topIn(const QRect &room, int wantedHeight)
{
    // Kept from the last fit before showing, so that growth does not move the top while there is
    // room.
    if (!isVisible())
        m_firstHeight = wantedHeight;
    // In a room of 676, a sheet of 400 gets min(276 / 3, 276) = 92 above. Grown to 640 it gets
    // min(92, 36) = 36 and just reaches the bottom. At 700 the result is -24, which becomes 0, and
    // the sheet is cut to 676.
    const int above = m_usualHeight > 0 ? (room.height() - m_usualHeight) / 3
                                        : qMin((room.height() - m_firstHeight) / 3, room.height() - wantedHeight);
    return room.top() + qMax(0, above);
}

// Events

bool Sheet::event(QEvent *event)
{
    switch (event->type()) {
    // Accepting this makes Qt deliver the key as an ordinary press instead of triggering a
    // shortcut, so keyPressEvent() has to look after the sheet's own shortcuts.
    case QEvent::ShortcutOverride: // the window's menus and commands rest
        event->accept();
        return true;
    case QEvent::LayoutRequest: fitToContent(); break;
    default: break;
    }
    return QDialog::event(event);
}

/// A message below may take the place of the very field that it is about.
static void keepFocusInSight(QScrollArea *area, QWidget *focus, const QResizeEvent &resize)
{
    if (!area->isAncestorOf(focus) || resize.size().height() >= resize.oldSize().height())
        return;
    const QRect before({}, resize.oldSize());
    // Only a field that could be seen at the old size is followed, so someone who has scrolled
    // away from it is not pulled back. The scrolling waits until the resize is through.
    if (before.intersects({ focus->mapTo(area->viewport(), QPoint()), focus->size() }))
        QTimer::singleShot(0, focus, [area, focus] { area->ensureWidgetVisible(focus, 0, Metric::gap); });
}

bool Sheet::eventFilter(QObject *watched, QEvent *event)
{
    if (watched == m_scrollArea->viewport() && event->type() == QEvent::Resize)
        keepFocusInSight(m_scrollArea, focusWidget(), static_cast<const QResizeEvent &>(*event));
    if (watched == m_scrollArea->widget() && event->type() == QEvent::LayoutRequest)
        fitToContent();
    if (m_shade && watched == m_shade->parentWidget() && event->type() == QEvent::Resize) {
        // No layout holds the shade, so it has to be resized by hand.
        m_shade->setGeometry(parentWidget()->rect());
        fitToContent();
    } else if (m_shade && watched == m_shade->parentWidget() && event->type() == QEvent::Close && m_isAlert) {
        // An alert is answered with a refusal when its window is asked to close; a form gets no
        // such answer here.
        reject();
    }
    return QDialog::eventFilter(watched, event);
}

bool Sheet::focusNextPrevChild(bool next) { return keepFocusFromWandering() || QDialog::focusNextPrevChild(next); }

void Sheet::keyPressEvent(QKeyEvent *event)
{
    if (isHeldReturn(*event))
        return event->accept();
    // Without the keypad flag, Enter on the number pad equals the plain key in the comparisons
    // below.
    const QKeySequence key(QKeyCombination(event->modifiers() & ~Qt::KeypadModifier, Qt::Key(event->key())));
    // Done by hand, because event() has kept these keys from Qt's shortcut handling.
    for (QShortcut *shortcut : findChildren<QShortcut *>()) {
        if (shortcut->isEnabled() && shortcut->keys().contains(key))
            return emit shortcut->activated();
    }
    const bool isReturn = key == QKeySequence(Qt::Key_Return) || key == QKeySequence(Qt::Key_Enter);
    const bool hasDefault = std::ranges::any_of(findChildren<QPushButton *>(), &QPushButton::isDefault);
    // Only then does a button show that it has the focus.
    const bool isReachedByKeyboard = window()->testAttribute(Qt::WA_KeyboardFocusChange);
    auto *button = qobject_cast<QPushButton *>(focusWidget());
    // Quitting is the one window command that still works from within a sheet.
    if (commandAction(Command::quit)->shortcuts().contains(key))
        dispatchCommand(Command::quit);
    else if (button && isReturn && (isReachedByKeyboard || (m_isAlert && !hasDefault)))
        button->click();
    else
        QDialog::keyPressEvent(event);
    // QDialog ignores keys that it does not know, and they would go on to the window behind.
    event->accept();
}

void Sheet::mousePressEvent(QMouseEvent *)
{
    // Without a frame there is no title bar to drag. Inside a window the sheet stays where
    // fitToContent() puts it.
    if (isWindow())
        windowHandle()->startSystemMove();
}

void Sheet::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), Color::windowBackground, Color::panelBorder,
                    isWindow() ? Look::windowRadius(Metric::panelRadius) : Metric::panelRadius);
    if (m_scrollArea->verticalScrollBar()->isVisible()) {
        // One line above and one below the scrolled part, each a pixel short at both ends to spare
        // the border.
        for (const int edge : { m_scrollArea->y() - 1, m_scrollArea->y() + m_scrollArea->height() })
            painter.fillRect(1, edge, width() - 2, 1, QColor(Color::separator));
    }
}
