#include "markdown/MarkdownHTML.h"

#include "support/Testing.h"

TEST(MarkdownHTML, WritesBlocksForABrowser)
{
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

TEST(MarkdownHTML, StylesOnlyInlineMarksForALabel)
{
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
