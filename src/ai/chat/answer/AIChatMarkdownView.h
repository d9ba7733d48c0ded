#pragma once

#include "ai/chat/answer/AICodeCard.h"
#include "ai/chat/conversation/AnswerExtent.h"

#include <QTimer>

class BlockStack;

/// The Markdown of an answer, whose code blocks are cards. However fast text arrives, it is drawn in small steps, so
/// that the window stays responsive.
class AIChatMarkdownView final : public QWidget {
    Q_OBJECT
public:
    AIChatMarkdownView(DatabaseType dialect, const QueryActions &actions);

    /// Only code that is surely whole can be inserted and run, and none while the text grows.
    void setSource(const QString &source, AnswerExtent extent);

private:
    void drawMore();

    DatabaseType m_dialect;
    BlockStack *m_blocks;
    QString m_source;
    AnswerExtent m_extent = AnswerExtent::whole;
    /// How much of the source is drawn.
    qsizetype m_length = 0;
    bool m_isOutOfDate = false;
    QTimer m_pause;
};
