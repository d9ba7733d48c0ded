#include "ai/chat/answer/AIChatMarkdownView.h"

#include "ai/chat/answer/BlockStack.h"
#include "ai/chat/answer/SettledLayouts.h"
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

void markLastAsGrowing(std::vector<AnswerBlock> &blocks)
{
    if (!blocks.empty()) {
        blocks.back().extent = AnswerExtent::growing;
        markLastAsGrowing(blocks.back().children);
    }
}

void markAsBrokenOff(std::vector<AnswerBlock> &blocks)
{
    for (AnswerBlock &block : blocks) {
        block.extent = AnswerExtent::brokenOff;
        markAsBrokenOff(block.children);
    }
}

}

AIChatMarkdownView::AIChatMarkdownView(DatabaseType dialect, const QueryActions &actions)
    : m_blocks(new BlockStack(dialect, actions, 10))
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
    const QString drawn = m_source.first(m_length);
    std::vector<AnswerBlock> blocks = parseAnswer(drawn);
    if (m_extent == AnswerExtent::brokenOff)
        markAsBrokenOff(blocks);
    else if ((m_extent == AnswerExtent::growing || m_isOutOfDate) && !drawn.trimmed().endsWith("```"))
        markLastAsGrowing(blocks);
    m_blocks->setBlocks(blocks);
    settleLayouts();
    m_pause.start(m_isOutOfDate ? 8ms : 50ms);
}
