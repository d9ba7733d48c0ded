#include "drift/check/source/SourceCode.h"

#include "ProjectFolder.h"
#include "drift/check/ORMSchemaParser.h"
#include "drift/check/source/SourceFiles.h"

#include <sys/stat.h>

namespace {

using enum SourceLanguage;

/// Strings as «value», or «?» when they hold code; "¶" where a line starts.
QString outline(SourceTokens tokens)
{
    QStringList pieces;
    for (const SourceToken &token : tokens) {
        if (token.startsLine && !pieces.isEmpty())
            pieces.append("¶");
        if (token.kind == SourceToken::Kind::group)
            pieces.append(token.text.front() + outline(token.children) + token.text.back());
        else if (token.kind == SourceToken::Kind::string)
            pieces.append("«" + stringValue({ &token, 1 }).value_or("?") + "»");
        else
            pieces.append(token.text.toString());
    }
    return pieces.join(' ');
}

}

TEST(SourceCode, TellsCodeFromStringsAndComments)
{
    const std::tuple<SourceLanguage, QString, QString> cases[] {
        { python, "a = f('#)', # it's (\n  b=1.5e-3)\nc = 1 + \\\n 2", "a = f («#)» , ¶ b = 1.5e-3) ¶ c = 1 + 2" },
        { python, "'''it's\n\"(\"''' r'\\d\\'' 7 // 2", "«it's\n\"(\"» «\\d\\'» 7 / / 2" },
        { python, R"(f"{a["k"]:#x}" f'{{' if"x")", "«?» «{» if «x»" },
        { ruby, R"(t.string "a#b\"", default: 'c\d' # ")", R"(t . string «a#b"» , default : «c\d»)" },
        { ruby, "\"#{f(\"}\")}\"\n=begin\n(\n=end\nx", "«?» ¶ x" },
        { ruby, "view(<<~'SQL', 1)\n  it's (\n  SQL\nnext", "view («it's (» , 1) ¶ next" },
        { php, "$t->a('//') /* ' */ # (\n?->b(\\App\\User::class); #[A]",
          "$t -> a («//») ¶ ?-> b (\\App\\User :: class) ; # [A]" },
        { php, "f(<<<SQL\n it's\n SQL, \"$a\", \"{$a[\"k\"]}\", '$a')", "f («it's» , «?» , «?» , «$a»)" },
        { typeScript, "a(/['/(]/g, b / c, d / e) // '", "a (/['/(]/ g , b / c , d / e)" },
        { typeScript, "() => `${s.replace(/'/g, `}`)}` + `a\nb`", "() => «?» + «a\nb»" },
    };
    for (const auto &[language, text, expected] : cases)
        EXPECT_EQ(outline(SourceCode(text, language, "file").tokens()), expected) << text;
}

TEST(SourceCode, ReadsArgumentsByPlaceAndName)
{
    const SourceCode code("'a' 'b', to=['x', y, 'z'], size = -1_000, null=True, c == d,", python, "file");
    const SourceArguments arguments(code.tokens(), u"=");
    EXPECT_EQ(stringValue(arguments.at(0, u"name")), "ab");
    EXPECT_EQ(stringItems(arguments.at(0, u"to")), QStringList({ "x", "z" }));
    EXPECT_EQ(numberValue(arguments[u"size"]), "-1000");
    EXPECT_TRUE(arguments.is(u"null", u"True"));
    EXPECT_EQ(arguments.positional.size(), 2);
}

TEST(SourceCode, RefusesFilesThatAreCutOffOrNoSourceAtAll)
{
    const std::tuple<SourceLanguage, QByteArray, std::string> cases[] {
        { python, "a = 1\r\nb = f(1,\r\n", "line 2: a bracket is never closed" },
        { python, "a = 'b\nc = 'd'", "line 1: a string is never closed" },
        { python, "a = 'b\\", "a string is never closed" },
        { ruby, "f(]", "\"]\" closes nothing" },
        { ruby, "a <<~SQL\nb", "a string is never closed" },
        { php, "/* a", "a comment is never closed" },
        { typeScript, QByteArray(100'000, '['), "nested too deeply" },
        { typeScript, QByteArray("`${").repeated(100'000), "nested too deeply" },
        { typeScript, QByteArray(17 << 20, ' '), "it is larger than 16 MB" },
        { php, QByteArray("a\0b", 3), "it is not UTF-8 text" },
        { php, "caf\xC3", "it is not UTF-8 text" },
    };
    for (const auto &[language, content, reason] : cases) {
        const QString path = projectFolder({ { "file", content } }) + "/file";
        EXPECT_THAT(failureOf([&] { SourceCode::read(path, language); }).toStdString(),
                    AllOf(testing::StartsWith("Failed to parse schema: "), testing::HasSubstr(path.toStdString()),
                          testing::EndsWith(reason)));
    }

    const QString path = TestRun::makeFolder() + "/pipe";
    EXPECT_EQ(failureOf([&] { readSourceText(path); }), "Schema file not found at " + path);
    ASSERT_EQ(mkfifo(qPrintable(path), 0600), 0);
    EXPECT_TRUE(failureOf([&] { readSourceText(path); }).endsWith("it is not a file"));
}

TEST(SourceFiles, AreFoundInPathOrderOutsideForeignFolders)
{
    const QString root = projectFolder({ { "b/m.py", "" },
                                         { "a/z/m.py", "" },
                                         { "a/m.txt", "" },
                                         { ".git/m.py", "" },
                                         { "a/node_modules/m.py", "" },
                                         { "env/pyvenv.cfg", "" },
                                         { "env/m.py", "" } });
    ASSERT_TRUE(QFile::link(root, root + "/a/loop"));
    EXPECT_EQ(findSourceFiles(root, { "node_modules" }, [](const QString &path) { return path.endsWith(".py"); }),
              QStringList({ root + "/a/z/m.py", root + "/b/m.py" }));
}

TEST(SourceSchemaParser, ReadsAgainWhereABranchWasSwitchedMeanwhile)
{
    /// Each file names a table. Between the first two, another branch comes.
    struct Parser final : SourceSchemaParser {
        Parser(const QStringList &branch) : SourceSchemaParser({ "Rails" }), branch(branch) { }
        ORMSchemaInfo read(const ORMProject &project, const std::stop_token &) const override
        {
            QList<TableInfo> tables;
            for (const QString &path : findSourceFiles(project.root, {}, [](const QString &) { return true; })) {
                tables.append({ .name = readSourceText(path) });
                for (const QString &name : std::exchange(branch, {})) {
                    QFile::remove(project.root + '/' + name);
                    if (name != "c.rb")
                        writeFileAtomically(project.root + '/' + name, "new " + name.toUtf8());
                }
            }
            return schemaInfo(tables, project.root);
        }
        mutable QStringList branch;
    };
    for (const QStringList &branch : { QStringList { "a.rb", "b.rb" }, { "a.rb", "b.rb", "c.rb" } }) {
        const QString root = projectFolder({ { "a.rb", "a" }, { "b.rb", "b" }, { "c.rb", "c" } });
        QStringList names;
        for (const TableInfo &table : wait(Parser(branch).parse({ root })).tables)
            names << table.name;
        EXPECT_EQ(names, QStringList({ "new a.rb", "new b.rb", "c" }).first(branch.size() == 3 ? 2 : 3));
    }
}
