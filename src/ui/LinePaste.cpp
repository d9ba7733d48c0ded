#include "ui/LinePaste.h"

#include <QAction>
#include <QApplication>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QMenu>

namespace {

qsizetype lengthOfLastBreak(const QString &text)
{
    if (text.endsWith("\r\n"))
        return 2;
    return !text.isEmpty() && QStringView(u"\n\r\u2028\u2029").contains(text.back()) ? 1 : 0;
}

class PasteFilter final : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *watched, QEvent *event) override
    {
        auto *field = qobject_cast<QLineEdit *>(watched);
        if (!field) // its destructor sends events too
            return false;
        switch (event->type()) {
        case QEvent::KeyPress: {
            const auto *key = static_cast<QKeyEvent *>(event);
            const bool isSelection = key->key() == Qt::Key_Insert && key->modifiers().testFlag(Qt::ControlModifier);
            return key->matches(QKeySequence::Paste)
                && pasteWithoutBreak(field, isSelection ? QClipboard::Selection : QClipboard::Clipboard);
        }
        case QEvent::MouseButtonRelease:
            return static_cast<QMouseEvent *>(event)->button() == Qt::MiddleButton
                && QApplication::clipboard()->supportsSelection() && pasteWithoutBreak(field, QClipboard::Selection);
        case QEvent::ContextMenu:
            return field->contextMenuPolicy() == Qt::DefaultContextMenu
                && showMenu(field, static_cast<QContextMenuEvent *>(event)->globalPos());
        default: return false;
        }
    }

private:
    static bool showMenu(QLineEdit *field, const QPoint &place)
    {
        QMenu *menu = field->createStandardContextMenu();
        for (QAction *item : menu->actions()) {
            // Qt has connected the item one way or, since 6.8, the other.
            if (!disconnect(item, SIGNAL(triggered()), field, SLOT(paste()))
                && !disconnect(item, &QAction::triggered, field, &QLineEdit::paste))
                continue;
            connect(item, &QAction::triggered, field, [field] {
                if (!pasteWithoutBreak(field))
                    field->paste();
            });
        }
        menu->setAttribute(Qt::WA_DeleteOnClose);
        menu->popup(place);
        return true;
    }
};

}

bool pasteWithoutBreak(QLineEdit *field, QClipboard::Mode mode)
{
    const QString text = QApplication::clipboard()->text(mode);
    const qsizetype surplus = lengthOfLastBreak(text);
    if (surplus == 0 || field->isReadOnly())
        return false;
    if (mode == QClipboard::Selection)
        field->deselect(); // as the field does it
    field->insert(text.chopped(surplus));
    return true;
}

void dropBreaksOnPaste(QLineEdit *field)
{
    static auto *filter = new PasteFilter(qApp);
    field->installEventFilter(filter);
}
