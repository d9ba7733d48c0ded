#include "ai/chat/answer/BlockStack.h"

#include "ai/chat/answer/AnswerTableView.h"
#include "ai/chat/answer/ChatText.h"
#include "ui/look/BNThemedView.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"

using namespace DesignTokens;
using Kind = AnswerBlock::Kind;

namespace {

bool haveSameForm(const AnswerBlock &one, const AnswerBlock &other)
{
    return one.kind == other.kind && one.level == other.level && one.label == other.label;
}

ChatText *makeText(const AnswerBlock &block)
{
    if (block.kind == Kind::rawHTML)
        return new ChatText(Font::monoSmall(), Color::secondaryLabel);
    if (block.kind == Kind::heading)
        return new ChatText(
            Font::system(std::array { 20, 17, 15, 13 }.at(std::min(block.level, 4) - 1), QFont::DemiBold));
    return new ChatText;
}

Label *makeMarker(const QString &text)
{
    const bool isNumber = text.endsWith('.');
    auto *marker = new Label(text, Font::body(), Color::secondaryLabel);
    marker->setAlignment(Qt::AlignTop | (isNumber ? Qt::AlignRight : Qt::AlignLeft));
    marker->setFixedWidth(std::max(isNumber ? 22 : 10, marker->sizeHint().width()));
    return marker;
}

}

BlockStack::BlockStack(DatabaseType dialect, QueryActions actions, int spacing)
    : m_dialect(dialect),
      m_actions(std::move(actions))
{
    flushColumn(this)->setSpacing(spacing);
}

void BlockStack::setBlocks(const std::vector<AnswerBlock> &blocks)
{
    for (; m_rows.size() > blocks.size(); m_rows.pop_back())
        delete m_rows.back().view;
    for (size_t index = 0; index < blocks.size(); ++index) {
        const AnswerBlock &block = blocks[index];
        if (index == m_rows.size()) {
            m_rows.push_back(makeRow(block));
            layout()->addWidget(m_rows.back().view);
        } else if (!haveSameForm(m_rows[index].block, block)) {
            QWidget *replaced = std::exchange(m_rows[index], makeRow(block)).view;
            delete layout()->replaceWidget(replaced, m_rows[index].view);
            delete replaced;
        } else if (m_rows[index].block == block) {
            continue;
        }
        Row &row = m_rows[index];
        row.block = block;
        row.show(block);
        row.view->show();
    }
}

BlockStack::Row BlockStack::makeRow(const AnswerBlock &block) const
{
    switch (block.kind) {
    case Kind::code: {
        auto *card = new AICodeCard(m_actions);
        return { {}, card, [card, dialect = m_dialect](const AnswerBlock &shown) {
                    card->setQuery({ shown.text.first().text, codeBlockLanguage(shown.label, dialect), dialect },
                                   shown.isGrowing, shown.doubt);
                } };
    }
    case Kind::rule: {
        auto *line = new BNThemedView(Color::separator);
        line->setFixedHeight(1);
        return { {}, line, [](const AnswerBlock &) { } };
    }
    case Kind::quote: {
        auto *bar = new BNThemedView(Color::accent.withAlpha(0.5));
        bar->setFixedWidth(3);
        return makeNestedRow(bar, 10, 8);
    }
    case Kind::list: return makeNestedRow(nullptr, 0, 4);
    case Kind::item: return makeNestedRow(makeMarker(block.label), Metric::gap, 4);
    case Kind::table: {
        auto *table = new AnswerTableView;
        return { {}, table, [table](const AnswerBlock &shown) { table->setRows(shown.children); } };
    }
    default: {
        ChatText *text = makeText(block);
        return { {}, text, [text](const AnswerBlock &shown) { text->setRuns(shown.text); } };
    }
    }
}

BlockStack::Row BlockStack::makeNestedRow(QWidget *margin, int gap, int spacing) const
{
    auto *stack = new BlockStack(m_dialect, m_actions, spacing);
    QWidget *view = stack;
    if (margin) {
        auto *row = flushRow(view = new QWidget);
        row->setSpacing(gap);
        row->addWidget(margin);
        row->addWidget(stack, 1);
    }
    return { {}, view, [stack](const AnswerBlock &shown) { stack->setBlocks(shown.children); } };
}
