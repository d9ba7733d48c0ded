#include "ui/overlays/Questions.h"

#include "platform/waiting/Await.h"
#include "platform/waiting/Cause.h"
#include "ui/InSight.h"
#include "ui/feedback/ToastManager.h"
#include "ui/overlays/Alerts.h"

bool Question::readsLike(const Question &other) const
{
    return std::tie(title, explanation, action, place)
        == std::tie(other.title, other.explanation, other.action, other.place);
}

/// The view that asks may go, like a tab that is closed meanwhile. Its question goes with it, and not what waits for the
/// answer.
static QCoro::Task<bool> answerWhileAsked(QCoro::Task<bool> answer)
{
    try {
        co_return co_await std::move(answer);
    } catch (const OwnerGone &) {
        co_return false;
    }
}

QCoro::Task<bool> agreeToAll(QWidget *view, StillSo isWanted, std::function<QList<Question>()> questions,
                             QString undone)
{
    QList<Question> agreed;
    const auto isNew = [&agreed](const Question &question) {
        return std::ranges::none_of(agreed, [&question](const Question &each) {
            return each.readsLike(question) && each.state == question.state;
        });
    };
    struct Gone {
        QString title;
        Cause cause;
    };
    std::optional<Gone> gone;
    while (isWanted()) {
        const QList<Question> open = questions();
        const auto next = std::ranges::find_if(open, isNew);
        if (next == open.end() && gone && !gone->cause.isAnswered()) {
            ToastManager::of(view).show(undone, "“" + gone->title + "” was over before you answered.",
                                        ToastStyle::info);
            co_return false;
        }
        if (next == open.end())
            co_return true;
        if (next->view)
            bringIntoSight(*next->view);
        const auto asked = std::make_shared<Question>(*next); // in the end as it stands at the answer
        const StillSo isOpen = [=] {
            const QList<Question> now = questions();
            const auto same = std::ranges::find_if(now, std::bind_front(&Question::readsLike, *asked));
            if (same == now.end() || !isWanted())
                return false;
            *asked = *same;
            return true;
        };
        const bool isAgreed = co_await awaitFor(
            view,
            asked->ask ? answerWhileAsked(asked->ask(isOpen))
                       : asTask(confirmDestructive(asked->view ? asked->view.get() : view, asked->title,
                                                   asked->explanation, asked->action, isOpen, asked->asker)));
        if (isAgreed)
            agreed.append(*asked);
        else if (isOpen())
            co_return false;
        else
            gone.emplace(asked->title, Cause::current());
    }
    co_return false;
}
