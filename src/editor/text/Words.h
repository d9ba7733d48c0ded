#pragma once

#include <QStringView>
#include <algorithm>
#include <span>

inline bool isWordCharacter(QChar character)
{
    return character.isLetterOrNumber() || character.isMark() || character == '_';
}

/// The run of word characters with which the text ends; it may be empty.
inline QStringView trailingWord(QStringView text)
{
    qsizetype start = text.size();
    while (start > 0 && isWordCharacter(text[start - 1]))
        --start;
    return text.sliced(start);
}

/// The last character, whatever it is, with the word characters before it.
inline QStringView trailingToken(QStringView text)
{
    return text.isEmpty() ? text : text.last(trailingWord(text.chopped(1)).size() + 1);
}

inline bool isOneOfIgnoringCase(QStringView word, std::span<const QStringView> words)
{
    return std::ranges::any_of(words, [word](QStringView other) {
        return other.size() == word.size() && other.compare(word, Qt::CaseInsensitive) == 0;
    });
}
