#include "grid/search/CellMatches.h"

#include "grid/ASCIICase.h"
#include "platform/waiting/Stopping.h"

#include <QThread>
#include <cstring>
#include <future>

namespace {

constexpr qsizetype wordSize = 64;

class TextMatcher {
public:
    explicit TextMatcher(const QString &query)
        : m_query(query.toLower()),
          m_bytes(m_query.toStdString()),
          m_isASCII(m_query.size() == std::ssize(m_bytes))
    {
    }

    bool matches(const DatabaseValue &value) const
    {
        return !value.isNull() && value.description().toLower().contains(m_query);
    }

    bool matches(std::string_view utf8)
    {
        if (utf8.size() < size_t(m_query.size()))
            return false;
        if (m_folded.size() < utf8.size())
            m_folded.resize(utf8.size());
        unsigned char allBits = 0;
        char *folded = m_folded.data();
        for (const unsigned char byte : utf8) {
            allBits |= byte;
            *folded++ = char(foldedASCII(byte));
        }
        if (!m_isASCII && allBits >= 0x80)
            return fromUtf8(utf8).toLower().contains(m_query);
        return memmem(m_folded.data(), utf8.size(), m_bytes.data(), m_bytes.size()) != nullptr;
    }

private:
    QString m_query;
    std::string m_bytes;
    bool m_isASCII;
    std::string m_folded;
};

bool cellMatches(const CellMatches::Search &search, CellLocation cell, TextMatcher &matcher)
{
    if (search.changes && search.changes->isCellModified(cell.row, cell.col))
        return matcher.matches(*search.changes->value(cell.row, cell.col));
    if (const auto verbatim = search.rows->verbatim(cell.row, cell.col))
        return matcher.matches(verbatim->text);
    return matcher.matches(search.rows->value(cell.row, cell.col));
}

}

CellMatches CellMatches::find(const Search &search, WorkProgress &progress)
{
    const qsizetype rowCount = search.rows->count();
    CellMatches matches;
    matches.m_columnCount = search.rows->columnCount();
    matches.m_words.resize((rowCount * matches.m_columnCount + wordSize - 1) / wordSize);

    // A batch fills whole words, so no two threads write to the same one.
    constexpr qsizetype batchSize = 16 * wordSize;
    std::atomic<qsizetype> nextBatch = 0;
    const auto searchBatches = [&] {
        TextMatcher matcher(search.query);
        qsizetype found = 0;
        for (qsizetype begin; (begin = nextBatch.fetch_add(batchSize)) < rowCount;) {
            progress.fraction = double(begin) / rowCount;
            for (qsizetype position = begin; position < std::min(begin + batchSize, rowCount); ++position) {
                throwIfStopped(progress.stop);
                const qsizetype row = search.order.rowAt(position);
                for (int column = 0; column < matches.m_columnCount; ++column) {
                    if (!cellMatches(search, { row, column }, matcher))
                        continue;
                    const qsizetype bit = matches.bitOf({ position, column });
                    matches.m_words[bit / wordSize] |= 1ULL << bit % wordSize;
                    ++found;
                }
            }
        }
        return found;
    };

    std::vector<std::future<qsizetype>> helpers(
        std::min<qsizetype>(QThread::idealThreadCount() / 2, rowCount / batchSize));
    for (auto &helper : helpers)
        helper = std::async(std::launch::async, searchBatches);
    matches.m_count = searchBatches();
    for (auto &helper : helpers)
        matches.m_count += helper.get();
    return matches;
}

bool CellMatches::contains(CellLocation cell) const
{
    const qsizetype bit = bitOf(cell);
    return bit / wordSize < std::ssize(m_words) && m_words[bit / wordSize] >> bit % wordSize & 1;
}

CellLocation CellMatches::nearest(qsizetype bit, int step) const
{
    const qsizetype bitCount = std::ssize(m_words) * wordSize;
    while (true) {
        bit = (bit + step + bitCount) % bitCount;
        const quint64 word = m_words[bit / wordSize];
        if (word >> bit % wordSize & 1)
            return { bit / m_columnCount, int(bit % m_columnCount) };
        if (!word)
            bit = bit / wordSize * wordSize + (step > 0 ? wordSize - 1 : 0);
    }
}
