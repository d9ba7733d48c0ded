#include "ui/controls/MessageLabel.h"

#include <QTextDocument>

MessageLabel::MessageLabel(const QFont &font, DesignTokens::DynamicColor color) : WrappingLabel({}, font, color)
{
    setTextInteractionFlags(Qt::TextSelectableByMouse);
}

int MessageLabel::heightForWidth(int width) const
{
    breakLongWords();
    return Label::heightForWidth(width);
}

void MessageLabel::resizeEvent(QResizeEvent *event)
{
    Label::resizeEvent(event);
    breakLongWords();
}

/// A label has no setting for this, and sets up its document anew at its first measuring after each change.
void MessageLabel::breakLongWords() const
{
    Label::heightForWidth(width());
    if (auto *document = findChild<QTextDocument *>()) {
        QTextOption option = document->defaultTextOption();
        option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        document->setDefaultTextOption(option);
    }
}
