#include "editor/text/ExcerptReader.h"

#include "editor/text/DocumentText.h"
#include "editor/text/VerbatimText.h"

#include <QPlainTextEdit>

namespace {

/// How far an excerpt reaches at least, and how far the safe places lie apart.
constexpr int reach = 16'000;

std::optional<qsizetype> lastFreeSpace(QStringView text, DatabaseType dialect)
{
    QList<TextRange> ranges = verbatimRanges(text, dialect);
    for (qsizetype place = text.size() - 1; place >= 0; --place) {
        if (!ranges.isEmpty() && place < ranges.last().end)
            place = ranges.takeLast().start;
        else if (text[place] == ' ' || text[place] == '\n')
            return place;
    }
    return std::nullopt;
}

}

ExcerptReader::ExcerptReader(QPlainTextEdit *view, DatabaseType dialect) : m_view(view), m_dialect(dialect)
{
    connect(view->document(), &QTextDocument::contentsChange, this, [this](int position) {
        m_safePlaces.erase(std::ranges::upper_bound(m_safePlaces, position), m_safePlaces.end());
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
    m_safePlaces = { 0 };
    m_catchUp.start();
}

Excerpt ExcerptReader::read()
{
    while (addSafePlace()) { }
    const int start = *std::prev(std::ranges::upper_bound(m_safePlaces, wantedStart()));
    const int caret = m_view->textCursor().selectionStart();
    Excerpt excerpt { shownTextBetween(*m_view->document(), start, caret + reach), caret - start };
    const QList<TextRange> ranges = verbatimRanges(excerpt.beforeCaret(), m_dialect);
    excerpt.isVerbatim = !ranges.isEmpty() && ranges.last().end == excerpt.caret;
    return excerpt;
}

int ExcerptReader::wantedStart() const { return std::max(0, m_view->textCursor().selectionStart() - reach); }

bool ExcerptReader::addSafePlace()
{
    const int start = m_safePlaces.back();
    for (int length = reach; start + length <= wantedStart(); length *= 2) {
        if (const auto space = lastFreeSpace(shownTextBetween(*m_view->document(), start, start + length), m_dialect)) {
            m_safePlaces.push_back(start + int(*space) + 1);
            return true;
        }
    }
    return false;
}
