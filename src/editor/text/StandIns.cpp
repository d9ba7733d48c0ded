/*
 * Lets a document hold separators that Qt would change, and breaks very long lines into several
 * blocks, so that the exact text can be had back. insertWithStandIns puts one character in place
 * of each original and keeps the original as a property of its format; withoutStandIns reads it
 * from there. For a line break, that format belongs to the block which begins behind it.
 */
#include "editor/text/StandIns.h"

#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <algorithm>
#include <optional>

namespace {

constexpr int originalProperty = QTextFormat::UserProperty;
constexpr QChar lineBreak = QChar::ParagraphSeparator;
constexpr QChar returnSign = u'␍';
constexpr QChar separatorSign = u'⁋';

/// From this length on a piece of a line ends behind the next blank or comma.
constexpr qsizetype longPiece = 3000;
constexpr qsizetype longestPiece = 4000;

QChar standInFor(QStringView original)
{
    // Either "\r\n" or the empty original of a broken line; both start a new block.
    if (original.size() != 1)
        return lineBreak;
    return original.front() == '\r' ? returnSign : separatorSign;
}

/// Qt breaks the line at each; the last two mark its frames.
bool isSeparator(QChar c) { return c == '\r' || c == lineBreak || c == u'\uFDD0' || c == u'\uFDD1'; }

bool endsPiece(qsizetype length, QChar last)
{
    // Not between the halves of a surrogate pair nor behind a backslash, so a piece can grow
    // somewhat longer than this.
    if (length >= longestPiece)
        return !last.isHighSurrogate() && last != '\\';
    return length >= longPiece && (last == ' ' || last == ',');
}

/// The parts of the text that need a stand-in; an empty one where a long line is broken.
QList<QStringView> originalsIn(QStringView text)
{
    QList<QStringView> originals;
    for (qsizetype place = 0, pieceStart = 0; place < text.size(); ++place) {
        if (text[place] == '\n') {
            pieceStart = place + 1;
        } else if (isSeparator(text[place])) {
            originals << text.sliced(place, text.sliced(place).startsWith(u"\r\n") ? 2 : 1);
        } else if (place > pieceStart && endsPiece(place - pieceStart, text[place - 1])) {
            // Without blanks or commas, a line of 10,000 characters is broken at 4,000 and 8,000.
            originals << text.sliced(place, 0);
            pieceStart = place;
        }
    }
    return originals;
}

std::optional<QString> originalOf(const QTextFormat &format)
{
    // An absent property would also read as an empty string, which here means a broken line, so
    // the two are told apart.
    return format.hasProperty(originalProperty) ? std::optional(format.stringProperty(originalProperty)) : std::nullopt;
}

int formatIndexAt(const QTextBlock &block, int position)
{
    QTextBlock::iterator part = block.begin();
    // The position must be that of a character in the block, since nothing else ends the loop.
    while (!part.fragment().contains(position))
        ++part;
    return part.fragment().charFormatIndex();
}

bool standsForNothing(const QTextFormat &format) { return originalOf(format) == QString(); }

}

void insertWithStandIns(QTextCursor &cursor, const QString &text)
{
    cursor.beginEditBlock();
    const QChar *rest = text.constBegin();
    for (const QStringView original : originalsIn(text)) {
        QTextCharFormat format;
        cursor.insertText(QString(rest, original.begin() - rest), format);
        format.setProperty(originalProperty, original.toString());
        cursor.insertText(standInFor(original), format);
        rest = original.end();
    }
    cursor.insertText(QString(rest, text.constEnd() - rest), QTextCharFormat());
    cursor.endEditBlock();
}

qsizetype lengthWithStandIns(QStringView text)
{
    qsizetype length = text.size();
    // "\r\n" shrinks by one and a broken line grows by one: "a\r\nb" has 4 characters and takes 3
    // places.
    for (const QStringView original : originalsIn(text))
        length += 1 - original.size();
    return length;
}

QString withoutStandIns(QString raw, const QTextDocument &document, int start)
{
    // Indexed by format number, so it keeps the order of allFormats and an entry for formats
    // without an original.
    QList<std::optional<QString>> originalsByFormat;
    std::ranges::transform(document.allFormats(), std::back_inserter(originalsByFormat), originalOf);
    if (originalsByFormat.count(std::nullopt) == originalsByFormat.size())
        return std::move(raw.replace(lineBreak, '\n'));

    QString text;
    text.reserve(raw.size());
    QTextBlock block = document.findBlock(start);
    qsizetype copied = 0;
    for (qsizetype place = 0; place < raw.size(); ++place) {
        const QChar shown = raw.at(place);
        int format = 0;
        if (shown == lineBreak) {
            // The raw text has one character for each position, so a break always leads to the
            // next block.
            block = block.next();
            format = block.charFormatIndex();
        } else if (shown == returnSign || shown == separatorSign) {
            format = formatIndexAt(block, start + int(place));
        } else {
            continue;
        }
        text += QStringView(raw).sliced(copied, place - copied);
        copied = place + 1;
        // What is typed behind a stand-in has its format too.
        if (const auto &original = originalsByFormat.at(format); original && standInFor(*original) == shown)
            text += *original;
        else
            text += shown == lineBreak ? QChar('\n') : shown;
    }
    text += QStringView(raw).sliced(copied);
    return text;
}

QString blockText(const QTextBlock &block)
{
    const QString shown = block.text();
    return shown.contains(returnSign) ? withoutStandIns(shown, *block.document(), block.position()) : shown;
}

bool continuesLine(const QTextBlock &block) { return block.isValid() && standsForNothing(block.charFormat()); }

int lineNumberOf(const QTextBlock &block)
{
    int number = block.blockNumber() + 1;
    if (std::ranges::any_of(block.document()->allFormats(), standsForNothing)) {
        for (QTextBlock earlier = block; earlier.isValid(); earlier = earlier.previous())
            number -= continuesLine(earlier);
    }
    return number;
}
