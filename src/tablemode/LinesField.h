#pragma once

#include "ui/controls/TextField.h"

#include <QPlainTextEdit>

/// For values with line breaks, which it gives back character by character. Where no line break would be left beside what
/// is typed, Return belongs to who has opened the field, as in one for a single line.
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
    void returnPressed();

protected:
    void focusInEvent(QFocusEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
};
