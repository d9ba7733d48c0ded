#pragma once

#include <QComboBox>
#include <functional>

class QCheckBox;
class QLineEdit;

/// Makes controls that write to a value and show it again on every `refresh`. The values must outlive the controls'
/// use. `name` is a control's object name; `set`, where given, is called in place of assigning.
class FormBindings final : public QObject {
    Q_OBJECT
public:
    template <typename T> using Setter = std::function<void(const std::type_identity_t<T> &)>;
    template <typename T> using Choices = QList<std::pair<QString, std::type_identity_t<T>>>;
    using Condition = std::function<bool()>;

    QLineEdit *lineEdit(const char *name, QString &value, Setter<QString> set = {});
    QCheckBox *checkBox(const char *name, const QString &text, bool &value);
    template <typename T> QComboBox *comboBox(const char *name, T &value, Choices<T> choices, Setter<T> set = {});

    void showWhen(QWidget *widget, Condition condition);
    void enableWhen(const QWidgetList &widgets, Condition condition);
    void onRefresh(std::function<void()> update) { m_updates.append(std::move(update)); }

    void refresh();

signals:
    /// By the user, never by `refresh`.
    void edited();

private:
    template <typename T> void write(T &value, const T &newValue, const Setter<T> &set)
    {
        if (m_isRefreshing)
            return;
        if (set)
            set(newValue);
        else
            value = newValue;
        emit edited();
    }

    QList<std::function<void()>> m_updates;
    bool m_isRefreshing = false;
};

template <typename T> QComboBox *FormBindings::comboBox(const char *name, T &value, Choices<T> choices, Setter<T> set)
{
    auto *box = new QComboBox;
    box->setObjectName(name);
    box->setFocusPolicy(Qt::StrongFocus);
    box->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    for (const auto &[title, choice] : choices)
        box->addItem(title, QVariant::fromValue(choice));
    connect(box, &QComboBox::currentIndexChanged, this,
            [this, box, &value, set] { write(value, box->currentData().value<T>(), set); });
    onRefresh([box, &value] {
        const QVariant current = QVariant::fromValue(value);
        // A value that is none of the choices stays, as one more.
        if (box->findData(current) < 0)
            box->addItem(current.toString(), current);
        box->setCurrentIndex(box->findData(current));
    });
    return box;
}
