#pragma once

#include "ai/chat/answer/AICodeCard.h"
#include "ai/chat/answer/AnswerBlocks.h"

/// Blocks of an answer from top to bottom. A block that stays in its place keeps its view.
class BlockStack final : public QWidget {
    Q_OBJECT
public:
    BlockStack(DatabaseType dialect, QueryActions actions, int spacing);

    void setBlocks(const std::vector<AnswerBlock> &blocks);

private:
    struct Row {
        AnswerBlock block;
        QWidget *view;
        /// Takes another block of the same form.
        std::function<void(const AnswerBlock &)> show;
    };

    Row makeRow(const AnswerBlock &block) const;
    /// For a block that holds others; `margin` stands at their left.
    Row makeNestedRow(QWidget *margin, int gap, int spacing) const;

    DatabaseType m_dialect;
    QueryActions m_actions;
    std::vector<Row> m_rows;
};
