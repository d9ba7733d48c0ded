#pragma once

#include "editor/EditorLanguage.h"

#include <QList>
#include <QString>

enum class SyntaxRole : quint8 { plain, comment, string, number, keyword, function, type, operatorSign };

/// A set of the three things that can span lines: block comments, single quotes and double quotes. Each is followed
/// through the text by itself, whatever the others enclose.
using Spans = quint8;

/// What a line does to the spans. With one for each line, any line can be coloured without reading another.
struct LineSummary {
    explicit LineSummary(QStringView line = {});

    Spans openAfter(Spans openBefore) const { return (openBefore & staysOpen) | (~openBefore & opens); }

    Spans opens = 0;
    Spans staysOpen = 0;
    Spans closes = 0;
};

/// The role of each character of a line. A span that neither this line nor a later one closes stays plain.
QList<SyntaxRole> syntaxRoles(const QString &line, EditorLanguage language, Spans openBefore, Spans closedLater);
