#pragma once

#include "ui/controls/Card.h"

class QAbstractButton;
class QTextEdit;

/// The field for the next question, which grows to four lines, with Send or Stop beside it. What was not sent is there
/// again at the next start.
class ChatInputBar final : public Card {
    Q_OBJECT
public:
    ChatInputBar();
    ~ChatInputBar() override;

    void clear();
    void setLoading(bool isLoading);

signals:
    void sendRequested(const QString &text);
    void stopRequested();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void fitHeight();

    QTextEdit *m_field;
    QAbstractButton *m_send;
    QAbstractButton *m_stop;
};
