#include "editor/highlighting/SyntaxHighlighter.h"
#include "editor/text/DocumentText.h"
#include "editor/text/QueryTextView.h"
#include "model/UserSettings.h"
#include "support/Testing.h"
#include "ui/look/Look.h"

#include <QRandomGenerator>
#include <QSignalSpy>
#include <QTextBlock>

namespace {

/// A letter for the colour that each character of the line is painted in, in the order of SyntaxRole.
QString colorsOf(const QTextBlock &line)
{
    const QString letters = ".csnkfto";
    QString colors(line.length() - 1, '.');
    for (const auto &[start, length, format] : line.layout()->formats()) {
        for (int role = 0; role < letters.size(); ++role) {
            if (format.foreground().color() == QColor(syntaxColor(SyntaxRole(role))))
                colors.replace(start, length, QString(length, letters[role]));
        }
    }
    return colors;
}

QString colorsOf(QueryTextView &view)
{
    view.grab();
    QStringList lines;
    for (QTextBlock line = view.document()->begin(); line.isValid(); line = line.next())
        lines << colorsOf(line);
    return lines.join('\n');
}

QString colorsOf(const QString &text, DatabaseType dialect = DatabaseType::postgresql)
{
    QueryTextView view(EditorLanguage::sql);
    view.setDialect(dialect);
    view.resize(800, 1200);
    loadText(view, text);
    return colorsOf(view);
}

}

TEST(SyntaxHighlighter, ColorsSQL)
{
    const std::pair<QString, QString> cases[] = {
        { "Select x1, 3.14, 1e5", "kkkkkk.....nnnn....." },
        { "-- not so", "ccckkkccc" },
        { "'a = 12' \"b\"", "sssosnns.sss" },
        { "coalesce current_date date", "ffffffff.ffffffffffff.tttt" },
        { "a<>b||c", ".oo.oo." },
        { "éselect", "......." },
        { "'a''b' 'c\nd", "ssssss...\n." },
        { "x 'a\nb\nc' y", "..ss\ns\nss.." },
        { "/*/ a\n*/ b /* c", "ccccc\ncc......." },
    };
    for (const auto &[text, colors] : cases)
        EXPECT_EQ(colorsOf(text), colors) << text;
}

TEST(SyntaxHighlighter, QuotesAndCommentsEndWhereTheServerEndsThem)
{
    using enum DatabaseType;
    const std::tuple<DatabaseType, QString, QString> cases[] = {
        { postgresql, "-- don't\nx 'a' y", "cccccccc\n..sss.." },
        { postgresql, "/* '\n\" */ 'a' \"b\"", "cccc\ncccc.sss.sss" },
        { postgresql, "'--' x '/*' y '\"'\n*/ \"", "ssss...ssss...sss\n...." },
        { postgresql, "'\\' x e'\n\\'' $$'$$ 'a'", "sss...ss\nsss.sssss.sss" },
        { postgresql, "$f$ 'a'\nx -- y\n$f$ 'b'", "....sss\n..cccc\n....sss" },
        { postgresql, "-- a\rx", "cccc.." },
        { mysql, "-- a\rx", "cccccc" },
        { mysql, "'\\'' `'` # '\nx 'a'", "ssss.sss.ccc\n..sss" },
        { mongodb, "// don't\n'http://a' /'\\/\\//\nx \"\\\"\"", "cccccccc\nssssssssss.sssssss\n..ssss" },
    };
    for (const auto &[dialect, text, colors] : cases)
        EXPECT_EQ(colorsOf(text, dialect), colors) << text;

    const QString words = QString("x ").repeated(2000);
    EXPECT_EQ(colorsOf("-- " + words + "\ny").remove('c').remove('\n'), ".") << "shown in pieces, but one comment";
}

TEST(SyntaxHighlighter, ColorsTheMongoShell)
{
    EXPECT_EQ(colorsOf("db.a.find DB.Find // x", DatabaseType::mongodb), "kk...ffff.........cccc");
    EXPECT_EQ(colorsOf("$match $limit = 1", DatabaseType::mongodb), "kkkkkk.kfffff...n");
}

TEST(SyntaxHighlighter, AnEditedTextLooksLikeOneThatIsLoadedWhole)
{
    const QStringList pieces { "'", "\"", "/*", "*/", "\n", "a\n\nb", " select ", "-- ", "" };
    QRandomGenerator random(7);
    QueryTextView view(EditorLanguage::sql);
    view.resize(800, 1200);
    for (int step = 0; step < 120; ++step) {
        const int start = random.bounded(view.document()->characterCount());
        if (step % 7 == 6)
            view.undo();
        else
            replaceAsOneStep(view, start, start + random.bounded(4), pieces[random.bounded(pieces.size())]);
        const QString text = wholeText(*view.document());
        ASSERT_EQ(colorsOf(view), colorsOf(text)) << text;
    }
}

TEST(SyntaxHighlighter, ColorsFarLinesWhenTheyComeIntoSightAndFollowsAppearanceAndSetting)
{
    QueryTextView view(EditorLanguage::sql);
    view.setPlainText("/*" + QString("\nx").repeated(2000) + " */ set");
    view.show();
    const QSignalSpy changes(&view, &QPlainTextEdit::textChanged);
    const auto lastLineIs = [&view](const QString &colors) {
        return eventually([&] { return colorsOf(view.document()->lastBlock()) == colors; });
    };

    view.moveCursor(QTextCursor::End);
    EXPECT_TRUE(lastLineIs("cccc.kkk"));
    Look::apply(Look::Appearance::Dark);
    EXPECT_TRUE(lastLineIs("cccc.kkk"));
    Look::apply(Look::Appearance::Light);
    settings().setValue(UserSettings::editorSyntaxHighlight, false);
    EXPECT_TRUE(eventually([&] { return view.document()->lastBlock().layout()->formats().isEmpty(); }));

    EXPECT_EQ(changes.size(), 0);
    EXPECT_FALSE(view.document()->isUndoAvailable());
}
