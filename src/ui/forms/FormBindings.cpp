#include "ui/forms/FormBindings.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QScopedValueRollback>

QLineEdit *FormBindings::lineEdit(const char *name, QString &value, Setter<QString> set)
{
    auto *field = new QLineEdit;
    field->setObjectName(name);
    connect(field, &QLineEdit::textChanged, this,
            [this, &value, set](const QString &text) { write(value, text, set); });
    onRefresh([field, &value] {
        if (field->text() == value)
            return;
        field->setText(value);
        field->setCursorPosition(0);
    });
    return field;
}

QCheckBox *FormBindings::checkBox(const char *name, const QString &text, bool &value)
{
    auto *box = new QCheckBox(text);
    box->setObjectName(name);
    box->setAccessibleName(text);
    // If a click took the focus, the field that is left could show its problem and push the box from under the pointer.
    box->setFocusPolicy(Qt::TabFocus);
    connect(box, &QCheckBox::toggled, this, [this, &value](bool isOn) { write(value, isOn, {}); });
    onRefresh([box, &value] { box->setChecked(value); });
    return box;
}

void FormBindings::showWhen(QWidget *widget, Condition condition)
{
    onRefresh([=] { widget->setVisible(condition()); });
}

void FormBindings::enableWhen(const QWidgetList &widgets, Condition condition)
{
    for (QWidget *widget : widgets)
        onRefresh([=] { widget->setEnabled(condition()); });
}

void FormBindings::refresh()
{
    const QScopedValueRollback refreshing(m_isRefreshing, true);
    for (const auto &update : std::as_const(m_updates))
        update();
}
