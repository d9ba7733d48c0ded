#pragma once

#include "ui/controls/TextField.h"

#include <QPlainTextEdit>

/// For values with line breaks, which it gives back character by character.
class LinesField final : public TextField<QPlainTextEdit> {
    Q_OBJECT
public:
    explicit LinesField(QWidget *parent = nullptr);

    static bool isFor(const QString &text) { return text.contains('\n'); }

    void setText(const QString &text);
    QString text() const;

signals:
    /// By the user.
    void edited(const QString &text);
};
