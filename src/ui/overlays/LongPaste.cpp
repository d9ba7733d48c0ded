#include "ui/overlays/LongPaste.h"

#include "platform/waiting/Await.h"
#include "ui/overlays/Alerts.h"

static QCoro::Task<> pasteIfWanted(QWidget *field, qsizetype size, std::function<void()> paste)
{
    const QString title = QString("Paste %1 million characters?").arg(size / 1'000'000);
    const QString explanation = "The window stands still while the editor takes them in, and again at each start that "
                                "restores them. An SQL client in a terminal runs such a script from its file.";
    // It goes in at the caret, and replaces what is selected.
    const StillSo isStillSo = whileSame([field] { return field->inputMethodQuery(Qt::ImAbsolutePosition); });
    if (co_await awaitFor(field, confirmDestructive(field, title, explanation, "Paste", isStillSo)))
        paste();
}

bool askBeforeLongPaste(QWidget *field, const QString &text, std::function<void()> paste)
{
    constexpr qsizetype tediousSize = 20'000'000; // about two seconds
    if (text.size() < tediousSize)
        return false;
    launch(pasteIfWanted(field, text.size(), std::move(paste)));
    return true;
}
