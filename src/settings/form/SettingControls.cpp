#include "settings/form/SettingControls.h"

#include "settings/form/SettingField.h"

#include <QCheckBox>
#include <QSpinBox>
#include <QWheelEvent>

namespace {

/// Scrolling through a pane must not change what happens to lie under the pointer.
template <typename Control> class WithoutWheel final : public Control {
public:
    WithoutWheel() { this->setFocusPolicy(Qt::StrongFocus); }

protected:
    void wheelEvent(QWheelEvent *event) override { event->ignore(); }
};

constexpr int numberWidth = 96;

}

QWidget *makeCheckBox(SettingKey<bool> key, const QString &title)
{
    auto *box = new QCheckBox(title);
    followSetting(key, box, [box](bool isOn) { box->setChecked(isOn); });
    QObject::connect(box, &QCheckBox::toggled, [key](bool isOn) { settings().setValue(key, isOn); });
    return box;
}

QWidget *makeNumberField(SettingKey<int> key, const QString &placeholder)
{
    const auto read = [key] {
        const std::optional<int> number = settings().storedValue(key);
        return number ? QLocale().toString(*number) : QString();
    };
    const auto write = [key](const QString &text) {
        bool isNumber = false;
        if (const int number = QLocale().toInt(text, &isNumber); number > 0)
            settings().setValue(key, number);
        else if (isNumber || text.trimmed().isEmpty())
            settings().remove(key);
    };
    auto *field = new SettingField(read, write);
    field->setPlaceholderText(placeholder);
    field->setFixedWidth(numberWidth);
    settings().observe(key, field, [field] { field->refresh(); });
    return field;
}

QWidget *makeStepper(SettingKey<int> key, int value, StepperRange range, const QString &suffix)
{
    auto *box = new WithoutWheel<QSpinBox>;
    box->setRange(std::min(range.least, value), std::max(range.most, value));
    box->setSingleStep(range.step);
    box->setValue(value);
    box->setSuffix(suffix);
    box->setKeyboardTracking(false);
    box->setFixedWidth(numberWidth);
    QObject::connect(box, &QSpinBox::valueChanged, [=] {
        box->setRange(range.least, range.most);
        settings().setValue(key, box->value());
    });
    return box;
}

QComboBox *makeComboBox()
{
    auto *box = new WithoutWheel<QComboBox>;
    box->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    return box;
}

QWidget *makeFontSizeBox(SettingKey<int> key, int least, int most)
{
    SettingChoices<int> sizes;
    for (int size = least; size <= most; ++size)
        sizes.append({ QString::number(size) + " pt", size });
    return makeComboBox(key, sizes);
}

QWidget *makeRadioColumn(const QWidgetList &buttons)
{
    QWidget *column = makeColumn(buttons);
    const int above = (DesignTokens::Metric::controlHeight - buttons.first()->sizeHint().height()) / 2;
    column->setContentsMargins(0, above, 0, above);
    return column;
}
