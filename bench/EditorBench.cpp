// How soon the editor answers a key in a very long text, and completion in a very large schema.

#include "Measuring.h"
#include "editor/QueryEditorViewController.h"
#include "support/TestRun.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QClipboard>
#include <QListView>
#include <QPlainTextEdit>
#include <QTest>

namespace {

constexpr int tableCount = 10'000;

QString longScript()
{
    QString script;
    for (int number = 0; script.size() < 5'000'000; ++number) {
        script += QString("-- Step %1\nSELECT id, count(*), 'text %1' FROM table_%2\n  WHERE column_3 >= %1 /* why */ "
                          "GROUP BY id;\n")
                      .arg(number)
                      .arg(number % tableCount);
    }
    return script;
}

SchemaInfo largeSchema()
{
    SchemaEntry schema { "public" };
    for (int number = 0; number < tableCount; ++number) {
        TableInfo table { "table_" + QString::number(number), schema.name };
        for (int column = 0; column < 10; ++column)
            table.columns.append({ "column_" + QString::number(column) });
        schema.tables << table;
    }
    return { { schema } };
}

void showForTyping(QWidget &window)
{
    window.resize(1200, 800);
    window.show();
    window.activateWindow();
    QTest::qWait(100);
}

/// From the key to the painted result.
double keystroke(QPlainTextEdit &view, char key)
{
    return millisecondsOf([&] {
        if (key == '\n')
            QTest::keyClick(&view, Qt::Key_Return, Qt::ShiftModifier);
        else
            QTest::keyClick(&view, key);
        QCoreApplication::processEvents();
    });
}

double paste(QPlainTextEdit &view)
{
    return millisecondsOf([&] {
        view.paste();
        QCoreApplication::processEvents();
    });
}

/// At the end, in the middle and at the start of the text.
QList<double> keystrokesIn(QPlainTextEdit &view)
{
    const QByteArray statement = "select column_1, 'a b' from table_12 where column_2 = 3; /* note */\n";
    QList<double> times;
    for (const double place : { 1.0, 0.5, 0.0 }) {
        QTextCursor cursor(view.document());
        cursor.setPosition(int(place * (view.document()->characterCount() - 1)));
        cursor.movePosition(QTextCursor::StartOfBlock);
        view.setTextCursor(cursor);
        QTest::qWait(300);
        for (const char key : statement.repeated(5))
            times << keystroke(view, key);
    }
    return times;
}

void measureTyping(QPlainTextEdit &view)
{
    printHeading("Typing in 5 MB of SQL, with 10,000 tables to complete");
    QApplication::clipboard()->setText(longScript());
    printFigure("paste", paste(view), "ms");
    const QList<double> times = keystrokesIn(view);
    printFigure("keystroke, median", percentile(times, 0.5), "ms");
    printFigure("keystroke, 99th percentile", percentile(times, 0.99), "ms", Aim::atMost, 8);

    QPlainTextEdit bare;
    bare.setFont(view.font());
    showForTyping(bare);
    printFigure("Qt's bare text field: paste", paste(bare), "ms");
    printFigure("Qt's bare text field: keystroke, 99th percentile", percentile(keystrokesIn(bare), 0.99), "ms");
}

void measureAwkwardTexts(QueryEditorViewController &editor, QPlainTextEdit &view)
{
    const std::pair<QString, QString> texts[] = {
        { "SQL in one line", "INSERT INTO t VALUES " + QString("(12345,'some text',NULL),").repeated(200'000) },
        { "one literal", "SELECT '" + QString("some words of a long text\n").repeated(200'000) },
        { "SQL with CR LF", longScript().replace("\n", "\r\n") },
    };
    for (const auto &[name, text] : texts) {
        printHeading("5 MB of " + name);
        editor.setText({});
        QApplication::clipboard()->setText(text);
        printFigure("paste", paste(view), "ms");
        QList<double> times;
        for (const char key : QByteArray("select a from b ").repeated(3))
            times << keystroke(view, key);
        printFigure("keystroke, median", percentile(times, 0.5), "ms");
        printFigure("taking the text out", millisecondsOf([&] { editor.text(); }), "ms");

        view.moveCursor(QTextCursor::Start);
        keystroke(view, '\'');
        const auto jump = [&] {
            view.moveCursor(QTextCursor::End);
            QCoreApplication::processEvents();
        };
        printFigure("jump to the end after a quote at the start", millisecondsOf(jump), "ms");
    }
}

void measureCompletion(QueryEditorViewController &editor, QPlainTextEdit &view)
{
    printHeading("Completion over 10,000 tables of 10 columns");
    const SchemaInfo schema = largeSchema();
    printFigure("taking the schema", millisecondsOf([&] { editor.setSchema({}, schema); }), "ms");
    for (const QString typed : { "select * from t", "select c", "select * from public." }) {
        QList<double> times;
        for (int round = 0; round < 9; ++round) {
            editor.setText(typed.chopped(1));
            QCoreApplication::processEvents();
            times << keystroke(view, typed.back().toLatin1());
            if (!editor.findChild<QListView *>("completionList")->isVisible())
                qFatal("Nothing was offered");
        }
        printFigure(QString("\"%1\", the slowest of nine").arg(typed), percentile(times, 1), "ms", Aim::atMost, 30);
    }
    editor.setText({});
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Dark);

    QueryEditorViewController editor;
    QPlainTextEdit &view = *editor.findChild<QPlainTextEdit *>("queryText");
    showForTyping(editor);
    measureCompletion(editor, view);
    measureTyping(view);
    measureAwkwardTexts(editor, view);
}
