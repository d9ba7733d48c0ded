#pragma once

#include "ui/look/BNThemedView.h"

#include <optional>

class ElidedLabel;
class QComboBox;
class QToolButton;

/// The bar below a MongoDB query: the database that it runs in, and one line on how things stand.
class MongoQueryFooterView final : public BNThemedView {
    Q_OBJECT
public:
    enum class StatusKind { neutral, warning, error };

    struct State {
        QStringList databases;
        /// Empty while none is chosen.
        QString selectedDatabase;
        QString status;
        StatusKind statusKind = StatusKind::neutral;
        bool isRefreshing = false;

        /// A chosen database that the server does not list comes first.
        QStringList pickerOptions() const;
    };

    explicit MongoQueryFooterView(QWidget *parent = nullptr);

    void setState(const State &state);

signals:
    void databasePicked(const QString &name);
    void refreshRequested();

private:
    void showOptions(const QStringList &options);

    QComboBox *m_picker;
    QToolButton *m_refresh;
    ElidedLabel *m_status;
    std::optional<QStringList> m_shownOptions;
};
