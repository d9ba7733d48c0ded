#pragma once

#include <QLineEdit>
#include <functional>

/// A field that hands in its text when an edit is finished: by Return, by leaving it, or by its going off the screen.
/// It then shows what is in force, which need not be what was typed.
class SettingField final : public QLineEdit {
    Q_OBJECT
public:
    SettingField(std::function<QString()> read, std::function<void(const QString &)> write);

    /// Leaves an edit that is under way alone.
    void refresh();
    /// Does nothing unless the user has changed the text.
    void commit();

protected:
    void hideEvent(QHideEvent *event) override;

private:
    std::function<QString()> m_read;
    std::function<void(const QString &)> m_write;
    bool m_isEdited = false;
};
