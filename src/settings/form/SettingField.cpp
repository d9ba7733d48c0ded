#include "settings/form/SettingField.h"

SettingField::SettingField(std::function<QString()> read, std::function<void(const QString &)> write)
    : m_read(std::move(read)),
      m_write(std::move(write))
{
    connect(this, &QLineEdit::textEdited, this, [this] { m_isEdited = true; });
    connect(this, &QLineEdit::editingFinished, this, &SettingField::commit);
    refresh();
}

void SettingField::refresh()
{
    if (m_isEdited || text() == m_read())
        return;
    setText(m_read());
    setCursorPosition(0);
}

void SettingField::commit()
{
    if (!std::exchange(m_isEdited, false))
        return;
    m_write(text());
    refresh();
}

void SettingField::hideEvent(QHideEvent *) { commit(); }
