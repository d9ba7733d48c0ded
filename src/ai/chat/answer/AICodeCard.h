#pragma once

#include "ai/chat/conversation/AIQueryLanguage.h"
#include "ui/controls/Card.h"

class QHBoxLayout;
class QLabel;
class QPlainTextEdit;
class QPushButton;

/// What the buttons of an answer do with the code of its cards.
struct QueryActions {
    std::function<void(const QString &)> insert;
    std::function<void(const QString &)> run;
    std::function<void()> stop;
};

/// A proposed query under its badge and buttons. It is at most twelve lines tall, and never wraps.
class AICodeCard final : public Card {
    Q_OBJECT
public:
    explicit AICodeCard(const QueryActions &actions);

    /// With a doubt, which it shows, there are no Insert and no Run.
    void setQuery(const ProposedQuery &query, bool isGrowing = false, const QString &doubt = {});

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void fitCodeHeight();

    std::optional<ProposedQuery> m_query;
    QHBoxLayout *m_header;
    QWidget *m_badge = nullptr;
    QPushButton *m_insert;
    QPushButton *m_run;
    QPlainTextEdit *m_code;
    QLabel *m_doubt;
};
