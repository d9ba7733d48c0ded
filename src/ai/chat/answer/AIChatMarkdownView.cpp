#include "ai/chat/answer/AIChatMarkdownView.h"

#include "ai/chat/answer/BlockStack.h"
#include "ai/chat/answer/SettledLayouts.h"
#include "ai/chat/conversation/BareStatements.h"
#include "ai/chat/conversation/WholeStatements.h"
#include "model/sql/SQLLexer.h"
#include "ui/Layouts.h"

using namespace std::chrono_literals;

namespace {

/// Where the next step of drawing ends. Views cost more than letters, and each line may bring several.
qsizetype endOfStep(const QString &source, qsizetype start)
{
    constexpr int costOfView = 80;
    qsizetype end = start;
    for (int budget = 800; budget > 0 && end < source.size(); ++end)
        budget -= source[end] == '\n' || source[end] == '|' ? costOfView : 1;
    return end < source.size() && source[end].isLowSurrogate() ? end + 1 : end;
}

/// Code and all else that has a text of its own, from top to bottom.
QList<AnswerBlock *> textsIn(std::vector<AnswerBlock> &blocks)
{
    QList<AnswerBlock *> texts;
    for (AnswerBlock &block : blocks) {
        if (!block.text.isEmpty())
            texts << &block;
        texts << textsIn(block.children);
    }
    return texts;
}

/// Of an answer that broke off, the code counts that has ended before.
void judgeCode(std::vector<AnswerBlock> &blocks, const QString &source, AnswerExtent extent, DatabaseType dialect)
{
    const QList<AnswerBlock *> texts = textsIn(blocks);
    const bool isWhole = extent == AnswerExtent::whole;
    // A statement may be explained piece by piece.
    const bool isInPieces = std::ranges::any_of(texts, [dialect](const AnswerBlock *block) {
        return block->kind == AnswerBlock::Kind::code
            && SQLLexer::firstWord(block->text.first().text, sqlDialect(dialect)).isWord(u"WHERE");
    });
    for (AnswerBlock *block : texts) {
        if (block->kind != AnswerBlock::Kind::code)
            continue;
        const bool hasEnded = isWhole || block != texts.last() || source.trimmed().endsWith("```");
        block->isGrowing = extent == AnswerExtent::growing;
        if (!block->isGrowing) {
            block->doubt = hasEnded ? doubtAbout(block->text.first().text, codeBlockLanguage(block->label, dialect),
                                                 dialect, !isWhole || isInPieces || block->label.endsWith(guessedEnd))
                                    : "The answer broke off in its midst.";
        }
    }
}

}

AIChatMarkdownView::AIChatMarkdownView(DatabaseType dialect, const QueryActions &actions)
    : m_dialect(dialect),
      m_blocks(new BlockStack(dialect, actions, 10))
{
    stackFlush(this, { m_blocks });
    m_pause.setSingleShot(true);
    m_pause.callOnTimeout(this, &AIChatMarkdownView::drawMore);
}

void AIChatMarkdownView::setSource(const QString &source, AnswerExtent extent)
{
    const AnswerExtent before = std::exchange(m_extent, extent);
    if (std::exchange(m_source, source) == source && before == extent)
        return;
    m_isOutOfDate = true;
    if (!m_pause.isActive())
        m_pause.start(0ms);
}

void AIChatMarkdownView::drawMore()
{
    if (!m_isOutOfDate)
        return;
    m_length = endOfStep(m_source, std::min(m_length, m_source.size()));
    m_isOutOfDate = m_length < m_source.size();
    std::vector<AnswerBlock> blocks = parseAnswer(m_source.first(m_length));
    judgeCode(blocks, m_source, m_isOutOfDate ? AnswerExtent::growing : m_extent, m_dialect);
    m_blocks->setBlocks(blocks);
    settleLayouts();
    m_pause.start(m_isOutOfDate ? 8ms : 50ms);
}
