#include "ui/controls/SearchField.h"

#include "ui/look/Symbols.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QToolButton>

SearchField::SearchField(const QString &placeholder, QWidget *parent) : QLineEdit(parent)
{
    setPlaceholderText(placeholder);
    setAccessibleName(QString(placeholder).remove("..."));
    addAction(symbol("magnifyingglass"), LeadingPosition);
    describeForReaders(findChild<QToolButton *>(), { .role = QAccessible::Graphic }); // it does nothing
    setClearButtonEnabled(true);
}
