#pragma once

#include "editor/text/VerbatimText.h"

/// What is still open at the end of a line. A line comment can be where a very long line is shown in pieces.
enum class Span : quint8 { none, lineComment, blockComment, escapeString, singleQuote, doubleQuote, backquote };

/// The literals, quoted names and comments of one line.
struct LineSpans {
    /// The lines between dollar quotes count as code: they are nearly always the body of a routine.
    LineSpans(const QString &line, DatabaseType dialect, Span openBefore, bool isContinued);

    QList<TextRange> ranges;
    /// What was open before the line ends in it.
    bool closes = false;
    Span openAfter = Span::none;
};
