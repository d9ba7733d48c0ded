#pragma once

#include <QStringView>
#include <optional>

/// A stretch of text as the user counts it: from 1, in characters as they are perceived.
struct ShellTextSpan {
    qsizetype line = 1;
    qsizetype column = 1;
    qsizetype length = 1;

    bool operator==(const ShellTextSpan &) const = default;
};

/// The number of characters as the user perceives them: a letter with its accents is one.
qsizetype perceivedLength(QStringView text);

/// Without the spaces and tabs at its ends; line breaks stay.
QStringView withoutBlanks(QStringView text);

/// Letters with their accents, digits and "_".
bool isWordCharacter(char32_t character);

/// Reads a text that outlives it. It moves by code points, so that an accent at the start of a string cannot melt into
/// the quote; lines and columns are worked out only for an error.
class ShellTextCursor {
public:
    explicit ShellTextCursor(QStringView text) : m_text(text) { }

    bool atEnd() const { return m_index == m_text.size(); }
    /// 0 at the end.
    char32_t current() const;
    qsizetype index() const { return m_index; }
    QStringView textSince(qsizetype start) const { return m_text.sliced(start, m_index - start); }

    void advance();
    void skipWhitespace();
    /// Advances when this character stands here.
    bool take(char32_t character);
    QStringView takeWhile(bool (*belongs)(char32_t));
    /// At a quote or at the "/" of a regular expression: what lies before its partner, with the escapes as written.
    /// Nothing when the text, or the line of a regular expression, ends first.
    std::optional<QStringView> takeDelimited();
    /// Over the comment that begins here, if one does and ends.
    bool takeComment();

    ShellTextSpan spanAt(qsizetype index, qsizetype length = 1) const;
    ShellTextSpan spanHere(qsizetype length = 1) const { return spanAt(m_index, length); }

private:
    QStringView m_text;
    qsizetype m_index = 0;
};
