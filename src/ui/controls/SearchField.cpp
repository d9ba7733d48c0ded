#include "ui/controls/SearchField.h"

#include "ui/Symbols.h"

SearchField::SearchField(const QString &placeholder, QWidget *parent) : QLineEdit(parent)
{
    setPlaceholderText(placeholder);
    setAccessibleName(QString(placeholder).remove("..."));
    addAction(symbol("magnifyingglass"), LeadingPosition);
    setClearButtonEnabled(true);
}
