#pragma once

#include <QList>
#include <QUrl>

/// Text of one style. It is never read as markup.
struct StyledRun {
    enum class Face { plain, strong, emphasis, code };

    QString text;
    Face face = Face::plain;
    bool isStruck = false;
    /// Only ever a web or mail address.
    QUrl link;

    bool operator==(const StyledRun &) const = default;
};

using StyledText = QList<StyledRun>;

/// A piece of an answer as it is shown. Equal blocks look the same, so that a growing answer keeps its views.
struct AnswerBlock {
    enum class Kind { paragraph, heading, rawHTML, code, rule, quote, list, item, table, tableRow };

    Kind kind = Kind::paragraph;
    /// One plain run for code and raw HTML.
    StyledText text;
    /// The marker of an item, or the word behind a code fence.
    QString label;
    /// Of a heading.
    int level = 0;
    /// Code that may not be complete yet.
    bool isGrowing = false;
    /// Why code is not offered to be inserted and run.
    QString doubt {};
    /// The cells of a table's row are paragraphs; its first row is the header.
    std::vector<AnswerBlock> children;

    bool operator==(const AnswerBlock &) const = default;
};

std::vector<AnswerBlock> parseAnswer(const QString &markdown);

/// The texts of all code blocks, from top to bottom.
QStringList codeIn(const std::vector<AnswerBlock> &blocks);
