/*
 * Checks two ways of turning Markdown into HTML: markdownAsHTML writes whole documents with their
 * blocks, inlineMarkdownAsRichText styles only the marks within a line, for a label. Most results
 * are compared as whole strings, so line breaks and escapes count too.
 */
#include "markdown/MarkdownHTML.h"

#include "support/Testing.h"

TEST(MarkdownHTML, WritesBlocksForABrowser)
{
    // The title of a link is dropped, the alt text of an image loses its marks and has its quotes
    // escaped, and a table without rows gets no tbody.
    const std::pair<const char *, const char *> cases[] {
        { "## A & B", "<h2>A &amp; B</h2>\n" },
        { "`<b>'` ~~x~~", "<p><code>&lt;b&gt;'</code> <del>x</del></p>\n" },
        { "3. a", "<ol start=\"3\">\n<li>\n<p>a</p>\n</li>\n</ol>\n" },
        { "[a](b \"title\")", "<p><a href=\"b\">a</a></p>\n" },
        { "![a `\"`](b)", "<p><img src=\"b\" alt=\"a &quot;\" /></p>\n" },
        { "```sql\n1 < 2\n```", "<pre><code class=\"language-sql\">1 &lt; 2\n</code></pre>\n" },
        { "|a|\n|-:|", "<table>\n<thead>\n<tr>\n<th align=\"right\">a</th>\n</tr>\n</thead>\n</table>\n" },
        { "<div>raw</div>", "<div>raw</div>\n" },
    };
    for (const auto &[markdown, html] : cases)
        EXPECT_EQ(markdownAsHTML(markdown), html);
    EXPECT_TRUE(markdownAsHTML("- [x] done").contains("type=\"checkbox\" checked"));
}

TEST(MarkdownHTML, WritesRawHTMLAsTextWhereItWouldTakeInWhatFollows)
{
    // An opening tag or comment that nothing closes would swallow the blocks after it, so its < is
    // escaped. Tags that find their partner in a later block stay as they are, and so does font.
    const std::pair<const char *, const char *> cases[] {
        { "a <select> b\n\n# c", "<p>a &lt;select> b</p>\n<h1>c</h1>\n" },
        { "<!-- a\n\n# b\n`<!--`", "<p>&lt;!-- a</p>\n<h1>b</h1>\n<p><code>&lt;!--</code></p>\n" },
        { "<script> a\n\n*b*", "<p>&lt;script&gt; a</p>\n<p><em>b</em></p>\n" },
        { "x <textarea> <b>y</b> </div>", "<p>x &lt;textarea> <b>y</b> &lt;/div></p>\n" },
        { "<div title=\"a\n<b>\n\nc", "&lt;div title=\"a\n&lt;b>\n<p>c</p>\n" },
        { "[a](<!--)", "<p><a href=\"%3C!--\">a</a></p>\n" },
        { "<div>\n\n# a\n\n</div>", "<div>\n<h1>a</h1>\n</div>\n" },
        { "<font>\n\na</font>", "<font>\n<p>a</font></p>\n" },
    };
    for (const auto &[markdown, html] : cases)
        EXPECT_EQ(markdownAsHTML(markdown), html);

    // Complete HTML must come out unchanged, also with end tags left out for li, tags that never
    // have one, b and i closed in the wrong order, or a > inside quotes.
    for (const QString complete :
         { "<ul><li>a<li>b <br> <img src=x></ul>\n", "<!-- <b> -->\n", "<script>if (a<b) write('<i>')</script>\n",
           "<div title='>'>1 < 2 <b>x<i>y</b>z</i></div>\n",
           "<div><svg><path d=\"M0\"/><title><b></title></svg></div>\n" })
        EXPECT_EQ(markdownAsHTML(complete), complete);
}

TEST(MarkdownHTML, WritesATextThatWouldGrowWithoutMeasureAsItIs)
{
    // ß and SS are the same label once case is folded. Each short use repeats the long address, so
    // 5000 uses would give 25 million characters.
    const QString definition = "[ß]: /" + QString(5000, 'x') + "\n\n";
    const auto tableOf = [](int columns, int rows) {
        // A row has a single cell and is filled up to the number of columns, so 90 columns and
        // 10,000 rows would make 900,000 cells.
        return QString("|a").repeated(columns) + '\n' + QString("|-").repeated(columns)
            + QString("\n|b").repeated(rows);
    };
    for (const QString &vast : { definition + QString("[SS] ").repeated(5000), tableOf(5000, 1), tableOf(90, 10'000) })
        EXPECT_TRUE(markdownAsHTML(vast) == "<p>" + vast + "</p>\n") << vast.first(20).toStdString();
    // Below the limits the same patterns still work: 15 links, and 90 × 100 = 9000 cells.
    EXPECT_EQ(markdownAsHTML(definition + QString("[SS] ").repeated(15)).count("<a "), 15);
    EXPECT_EQ(markdownAsHTML(tableOf(90, 100)).count("<td>"), 9000);
}

TEST(MarkdownHTML, StylesOnlyInlineMarksForALabel)
{
    // Block marks such as ## and - stay as text, and pre-wrap keeps the spaces of an indent. Both
    // kinds of line end become br, and an image leaves only its styled alt text.
    const std::pair<const char *, const char *> cases[] {
        { "", "" },
        { "## Notes\n\n- one\r\n    two", "## Notes<br><br>- one<br>    two" },
        { "_a_ **b**\n_c_ ~~d~~ `<e>`", "<i>a</i> <b>b</b><br><i>c</i> <s>d</s> <code>&lt;e&gt;</code>" },
        { "[a](https://example.com/?q=\"')", "<a href=\"https://example.com/?q=&quot;&#39;\">a</a>" },
        { "![a *cat*](/etc/cat.png)", "a <i>cat</i>" },
        { "<img src=x>", "&lt;img src=x&gt;" },
    };
    for (const auto &[markdown, richText] : cases)
        EXPECT_EQ(inlineMarkdownAsRichText(markdown),
                  QString("<p style=\"white-space: pre-wrap\">%1</p>").arg(richText));
}
