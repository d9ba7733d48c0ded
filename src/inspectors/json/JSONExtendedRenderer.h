#pragma once

#include <QString>
#include <vector>

/// A stretch of rendered text that has a colour of its own. It never spans lines.
struct JSONToken {
    enum class Kind { key, string, number, keyword, shellLiteral, punctuation };

    Kind kind = Kind::punctuation;
    qsizetype start = 0;
    qsizetype length = 0;
};

struct JSONRenderedDocument {
    QString text;
    /// In the order of the text. None for a text that is shown as it came, or is too long for colours.
    std::vector<JSONToken> tokens;

    void append(QStringView part, JSONToken::Kind kind)
    {
        constexpr qsizetype longestColoredText = 2'000'000;
        if (text.size() + part.size() <= longestColoredText)
            tokens.push_back({ kind, text.size(), part.size() });
        else
            tokens.clear();
        text += part;
    }
};

namespace JSONExtendedRenderer {

/// Indents JSON. Keys keep their order, numbers and strings every character. A text that JsonSyntax cannot read comes back
/// unchanged. What MongoDB gave is Extended JSON, which is written as the shell's literals.
JSONRenderedDocument render(const QString &text, bool isExtended);

}
