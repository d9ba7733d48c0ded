#pragma once

#include "ui/controls/Card.h"

class QAbstractButton;
class QCheckBox;
class QTextEdit;

/// The field for the next question, which grows to four lines, with Send or Stop beside it. What was not sent is there
/// again at the next start.
class ChatInputBar final : public Card {
    Q_OBJECT
public:
    ChatInputBar();
    ~ChatInputBar() override;

    /// Offers to send the query last run along. Until the user says otherwise it goes along once it has failed.
    void setLastQuery(const QString &query, bool hasFailed);
    /// For the next question.
    void clear();
    /// Where nothing else was typed meanwhile.
    void giveBack(const QString &text, bool bringsLastQuery);
    void setLoading(bool isLoading);

signals:
    void sendRequested(const QString &text, bool bringsLastQuery);
    void stopRequested();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void fitHeight();
    void requestSend();
    void showChoice();

    QTextEdit *m_field;
    QCheckBox *m_bringsLastQuery;
    QString m_lastQuery;
    bool m_hasFailed = false;
    /// For the next question, whatever comes into sight meanwhile.
    std::optional<bool> m_choice;
    QAbstractButton *m_send;
    QAbstractButton *m_stop;
};
