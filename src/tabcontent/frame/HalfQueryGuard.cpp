#include "tabcontent/frame/HalfQueryGuard.h"

#include "grid/FindBarView.h"
#include "ui/Commands.h"
#include "ui/EventFilters.h"
#include "ui/feedback/ToastManager.h"
#include "ui/overlays/QuestionBar.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QKeyEvent>
#include <QPlainTextEdit>

/// Whether it can only be meant for a text.
static bool isTyped(const QEvent &event, const QWidget *holder)
{
    if (event.type() == QEvent::InputMethod)
        return !static_cast<const QInputMethodEvent &>(event).commitString().isEmpty();
    if (event.type() != QEvent::ShortcutOverride) // comes before each key
        return false;
    const auto &key = static_cast<const QKeyEvent &>(event);
    const bool removes = key.key() == Qt::Key_Backspace || key.key() == Qt::Key_Delete;
    if ((removes || key.key() == Qt::Key_Space) && qobject_cast<const QAbstractItemView *>(holder))
        return false; // rows have a use for them
    if (removes || key.matches(QKeySequence::Paste))
        return true;
    return !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)) && !key.text().isEmpty()
        && key.text().front().isPrint();
}

/// The query of a tab or a notebook's cell, and the search in its results.
static bool isMeantField(const QWidget *view)
{
    const auto *text = qobject_cast<const QPlainTextEdit *>(view);
    return text ? !text->isReadOnly() : view && qobject_cast<const FindBarView *>(view->parentWidget());
}

HalfQueryGuard::HalfQueryGuard(QWidget *tabArea) : QObject(tabArea), m_toasts(new ToastManager(tabArea))
{
    addEventFilter(EventFilter::typing, this);
}

bool HalfQueryGuard::eventFilter(QObject *receiver, QEvent *event)
{
    QWidget *holder = QApplication::focusWidget();
    if (isTyped(*event, holder))
        m_typedInto = isMeantField(holder) ? nullptr : holder;
    // Only a key sends this to the action: menus and the toolbar's button run what the user looks at.
    const bool isUnread = m_sinceLateTab.isValid() && !m_sinceLateTab.hasExpired(QuestionBar::reactionTime.count());
    if (event->type() != QEvent::Shortcut || !(isUnread || (holder && holder == m_typedInto)))
        return false;
    constexpr std::array running { Command::executeQuery, Command::executeSelection, Command::explain,
                                   Command::explainAnalyze };
    if (std::ranges::find(running, receiver, commandAction) == running.end())
        return false;
    m_toasts->dismissAll();
    m_toasts->show("Nothing was run",
                   isUnread ? "This tab had only just come up. Press again to run it."
                            : "What you typed last is not in the query. Click there to go on.",
                   ToastStyle::info);
    return true;
}
