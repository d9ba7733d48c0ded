#pragma once

#include <QLineEdit>

/// A field with a magnifying glass, and with a button that clears it. The placeholder is also its accessible name.
class SearchField final : public QLineEdit {
    Q_OBJECT
public:
    explicit SearchField(const QString &placeholder, QWidget *parent = nullptr);
};
