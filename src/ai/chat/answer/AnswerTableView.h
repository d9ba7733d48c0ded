#pragma once

#include "ai/chat/answer/AnswerBlocks.h"

#include <QScrollArea>

class QGridLayout;

/// A table of an answer. It scrolls sideways when it is wider than the chat.
class AnswerTableView final : public QScrollArea {
    Q_OBJECT
public:
    AnswerTableView();

    void setRows(const std::vector<AnswerBlock> &rows);

private:
    void clear();
    void fitHeight();

    std::vector<AnswerBlock> m_rows;
    QGridLayout *m_grid = nullptr;
};
