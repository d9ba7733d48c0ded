#pragma once

// Controls that show what is in force for one setting, follow it, and change it at once.

#include "platform/Settings.h"
#include "settings/form/SettingsForm.h"

#include <QComboBox>
#include <QRadioButton>

template <typename T> using SettingChoices = QList<std::pair<QString, std::type_identity_t<T>>>;

/// Calls `show(value)` now and after each change.
template <typename T, typename Show> void followSetting(SettingKey<T> key, const QObject *owner, Show show)
{
    const auto update = [=] { show(settings().value(key)); };
    update();
    settings().observe(key, owner, update);
}

QWidget *makeCheckBox(SettingKey<bool> key, const QString &title);

/// For a number that may be absent, when it reads `placeholder`. Text that is no number changes nothing.
QWidget *makeNumberField(SettingKey<int> key, const QString &placeholder);

struct StepperRange {
    int least;
    int most;
    int step;
};
/// Shows `value` even if that lies outside the range; the first step leads into it.
QWidget *makeStepper(SettingKey<int> key, int value, StepperRange range, const QString &suffix = {});

/// One that the wheel passes by on its way through a pane.
QComboBox *makeComboBox();

/// A value that is none of the choices shows as a placeholder.
template <typename T> QWidget *makeComboBox(SettingKey<T> key, const SettingChoices<T> &choices)
{
    QComboBox *box = makeComboBox();
    for (const auto &[title, value] : choices)
        box->addItem(title, int(value));
    followSetting(key, box, [box](T value) {
        box->setPlaceholderText(QString::number(int(value)));
        box->setCurrentIndex(box->findData(int(value)));
    });
    QObject::connect(box, &QComboBox::activated, [=](int index) { settings().setValue(key, choices[index].second); });
    return box;
}

QWidget *makeFontSizeBox(SettingKey<int> key, int least, int most);

/// Lined up with the title of its row.
QWidget *makeRadioColumn(const QWidgetList &buttons);

template <typename T> QWidget *makeRadioButtons(SettingKey<T> key, const SettingChoices<T> &choices)
{
    QWidgetList buttons;
    for (const auto &[title, choice] : choices) {
        auto *button = new QRadioButton(title);
        followSetting(key, button, [button, choice](T value) { button->setChecked(value == choice); });
        QObject::connect(button, &QRadioButton::toggled, [key, choice](bool isChosen) {
            if (isChosen)
                settings().setValue(key, choice);
        });
        buttons << button;
    }
    return makeRadioColumn(buttons);
}
