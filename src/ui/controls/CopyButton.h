#pragma once

#include <QPushButton>
#include <QTimer>
#include <functional>

/// A small button that puts a text on the clipboard, and then says "Copied" for a moment.
class CopyButton final : public QPushButton {
    Q_OBJECT
public:
    /// The text is asked for at the click, because it may be long or may change.
    CopyButton(QString title, std::function<QString()> text, QWidget *parent = nullptr);

private:
    void showCopied(bool isCopied);

    QString m_title;
    QTimer m_copiedTimer;
};
