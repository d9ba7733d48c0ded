#pragma once

#include <QString>

/// Safe between tags and inside attributes with either kind of quotes.
QString escapedHTML(const QString &text);

/// For a browser. Raw HTML in the text, scripts included, stays as it was written, but what it opens and does not close
/// is text.
QString markdownAsHTML(const QString &text);

/// For a label: emphasis, code and links are styled, and everything else stays text, with its white space and the marks
/// of headings and lists. An image shows its description; nothing in it makes a label load anything.
QString inlineMarkdownAsRichText(const QString &text);
