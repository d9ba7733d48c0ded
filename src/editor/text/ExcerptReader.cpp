/*
 * Finds the text around the caret, and whether it stands in verbatim text, without starting from
 * the top each time. m_safePlaces ascends by position and begins with place 0, which is never
 * removed. addSafePlace appends to it towards the caret, called by read or step by step by the
 * timer; an edit drops the places behind it, and a new dialect all but the first.
 */
#include "editor/text/ExcerptReader.h"

#include "editor/text/DocumentText.h"
#include "editor/text/VerbatimText.h"

#include <QPlainTextEdit>

namespace {

/// How far an excerpt reaches at least, and how far the safe places lie apart.
constexpr int reach = 16'000;

bool isSpace(QChar character) { return character == ' ' || character == '\n'; }

// Walks backwards and takes the ranges from the end, so they must be in ascending order. In "a 'b
// c'" it starts within the range from 2 to 7, jumps to 2 and finds the space at 1.
std::optional<qsizetype> lastFreeSpace(QStringView text, qsizetype from, QList<TextRange> ranges)
{
    for (qsizetype place = text.size() - 1; place >= from; --place) {
        if (!ranges.isEmpty() && place < ranges.last().end)
            place = ranges.takeLast().start;
        else if (isSpace(text[place]))
            return place;
    }
    return std::nullopt;
}

}

ExcerptReader::ExcerptReader(QPlainTextEdit *view, DatabaseType dialect) : m_view(view), m_dialect(dialect)
{
    connect(view->document(), &QTextDocument::contentsChange, this, [this](int position) {
        // A place depends only on the text before it, so one exactly at the change stays valid.
        m_safePlaces.erase(std::ranges::upper_bound(m_safePlaces, position, {}, &SafePlace::position),
                           m_safePlaces.end());
    });
    connect(view, &QPlainTextEdit::cursorPositionChanged, this, [this] { m_catchUp.start(); });
    connect(&m_catchUp, &QTimer::timeout, this, [this] {
        if (!addSafePlace())
            m_catchUp.stop();
    });
}

void ExcerptReader::setDialect(DatabaseType dialect)
{
    m_dialect = dialect;
    m_safePlaces.resize(1);
    m_catchUp.start();
}

Excerpt ExcerptReader::read()
{
    while (addSafePlace()) { }
    // There is a place before the bound, as the first is at 0 and wantedStart is not negative.
    const auto &[start, lead]
        = *std::prev(std::ranges::upper_bound(m_safePlaces, wantedStart(), {}, &SafePlace::position));
    const int caret = m_view->textCursor().selectionStart();
    Excerpt excerpt { lead + shownTextBetween(*m_view->document(), start, caret + reach), lead.size() + caret - start };
    const QList<TextRange> ranges = verbatimRanges(excerpt.beforeCaret(), m_dialect);
    excerpt.isVerbatim = !ranges.isEmpty() && ranges.last().end == excerpt.caret;
    return excerpt;
}

int ExcerptReader::wantedStart() const { return std::max(0, m_view->textCursor().selectionStart() - reach); }

bool ExcerptReader::addSafePlace()
{
    const auto [start, lead] = m_safePlaces.back();
    // With the last place at 0 and the caret at 50,000, wantedStart is 34,000: stretches of 16,000
    // and 32,000 are tried, but not 64,000.
    for (int length = reach; start + length <= wantedStart(); length *= 2) {
        const QString text = lead + shownTextBetween(*m_view->document(), start, start + length);
        // Turns an index in `text` into a position in the document, since the lead was put before
        // what was read.
        const int offset = start - int(lead.size());
        const QList<TextRange> ranges = verbatimRanges(text, m_dialect);
        if (const auto space = lastFreeSpace(text, lead.size(), ranges)) {
            m_safePlaces.push_back({ offset + int(*space) + 1 });
            return true;
        }
        if (ranges.isEmpty() || ranges.last().isTerminated)
            continue;
        // Behind any space in a literal or comment one is as much inside it as behind its first.
        const auto opener = text.begin() + ranges.last().start;
        const auto behindLastSpace = std::find_if(text.rbegin(), text.rend(), isSpace).base();
        // It must lie inside the open range and beyond the last place, or the search would not
        // advance.
        if (behindLastSpace > std::max(opener, text.begin() + lead.size())) {
            const QStringView beginning(opener, std::find_if(opener, text.end(), isSpace) + 1);
            m_safePlaces.push_back({ offset + int(behindLastSpace - text.begin()), beginning.toString() });
            return true;
        }
    }
    return false;
}
