#include "editor/completion/SnippetAutoCompleteController.h"

#include "editor/completion/CompletionList.h"
#include "editor/completion/CompletionNames.h"
#include "editor/snippets/SnippetExpansion.h"
#include "editor/text/DocumentText.h"
#include "editor/text/ExcerptReader.h"
#include "editor/text/StandIns.h"
#include "editor/text/Words.h"
#include "platform/text/FullNameFirst.h"

#include <QPlainTextEdit>

namespace {

constexpr int shortestWord = 2;
constexpr CompletionListStyle snippetStyle { 300, 38, 8, true, DesignTokens::Color::accent };
constexpr CompletionListStyle pickerStyle { 300, 24, 8 };

CompletionRow rowOf(const Snippet &snippet)
{
    const QStringList variables = snippetVariables(snippet);
    return { .text = snippet.keyword,
             .note = snippet.name,
             .detail = variables.isEmpty() ? QString() : '$' + variables.join(" $"),
             .summary = oneLinePreview(snippet.sql, 50) };
}

}

SnippetAutoCompleteController::SnippetAutoCompleteController(QPlainTextEdit *view, CompletionList &list,
                                                             const CompletionNames &names)
    : m_view(view),
      m_list(list),
      m_names(names)
{
    connect(&list, &CompletionList::closed, this, [this] {
        m_isOffering = false;
        m_picker.reset();
    });
}

void SnippetAutoCompleteController::setSnippets(QList<Snippet> snippets)
{
    snippets.removeIf([](const Snippet &snippet) { return snippet.keyword.isEmpty(); });
    m_snippets = std::move(snippets);
}

void SnippetAutoCompleteController::textDidChange(const Excerpt &excerpt)
{
    const QStringView word = trailingToken(excerpt.beforeCaret());
    if (word.size() < shortestWord)
        return m_list.dismiss();

    QList<Snippet> matches = m_snippets;
    matches.removeIf([word](const Snippet &snippet) {
        return !snippet.keyword.contains(word, Qt::CaseInsensitive)
            && !snippet.name.contains(word, Qt::CaseInsensitive);
    });
    putFullNameFirst(matches, word.toString(), &Snippet::keyword);
    QList<CompletionRow> rows;
    for (const Snippet &snippet : std::as_const(matches))
        rows << rowOf(snippet);
    const int end = m_view->textCursor().selectionStart();
    const int start = end - int(word.size());
    m_list.show({ rows, snippetStyle, start,
                  [this, matches, start, end](int row) { advance(insertionOver(matches[row], start, end)); } });
    m_isOffering = m_list.isShown();
}

void SnippetAutoCompleteController::insertSnippet(const Snippet &snippet)
{
    m_list.dismiss();
    const QTextCursor selection = m_view->textCursor();
    advance(insertionOver(snippet, selection.selectionStart(), selection.selectionEnd()));
}

bool SnippetAutoCompleteController::expandKeyword(const Excerpt &excerpt)
{
    const QStringView word = trailingToken(excerpt.beforeCaret());
    const auto snippet = std::ranges::find(std::as_const(m_snippets), word.toString(), &Snippet::keyword);
    if (snippet == m_snippets.cend())
        return false;
    const int caret = m_view->textCursor().selectionStart();
    insert(*snippet, {}, caret - int(word.size()), caret);
    return true;
}

bool SnippetAutoCompleteController::typeIntoPicker(const QKeyEvent &key)
{
    if (!m_picker)
        return false;
    if (key.key() == Qt::Key_Backspace)
        m_picker->filter.chop(1);
    else if (key.text().size() == 1 && isWordCharacter(key.text().front()) && !(key.modifiers() & Qt::ControlModifier))
        m_picker->filter += key.text();
    else
        return false;
    showPicker();
    return true;
}

auto SnippetAutoCompleteController::insertionOver(const Snippet &snippet, int start, int end) const -> Insertion
{
    const auto mark = [this](int position) {
        QTextCursor cursor(m_view->document());
        cursor.setPosition(position);
        cursor.setKeepPositionOnInsert(true);
        return cursor;
    };
    QStringList variables = snippetVariables(snippet);
    const auto askFirst = [&variables](const QString &first, const QString &second) {
        const qsizetype from = variables.indexOf(first), to = variables.indexOf(second);
        if (to >= 0 && from > to)
            variables.move(from, to);
    };
    // A query names its columns first, but only the table tells which there are, and only the schema which tables.
    askFirst("table", "column");
    askFirst("schema", "table");
    return { snippet, mark(start), mark(end), variables };
}

QList<SnippetValue> SnippetAutoCompleteController::choicesFor(const Insertion &insertion) const
{
    const QString &variable = insertion.remainingVariables.first();
    const QString schema = insertion.values.value("schema").name;
    QList<SnippetValue> choices;
    const auto add = [&](const QStringList &names) {
        for (const QString &name : names)
            choices.append({ m_names.written(name), name, schema });
    };
    if (variable == "table") {
        for (const CompletionNames::Table &table : m_names.tables) {
            if (schema.isEmpty() || table.schema == schema)
                choices.append({ table.sql, table.name, table.schema });
        }
    } else if (variable == "schema") {
        add(m_names.tablesBySchema.keys());
    } else if (variable == "database" && !m_names.database.isEmpty()) {
        add({ m_names.database });
    } else if (variable == "column") {
        const SnippetValue chosen = insertion.values.value("table");
        if (const auto *table = m_names.findTable(chosen.schema, chosen.name)) {
            for (const ColumnDefinition &column : table->columns)
                add({ column.name });
        }
    }
    return choices;
}

void SnippetAutoCompleteController::advance(Insertion insertion)
{
    while (!insertion.remainingVariables.isEmpty()) {
        if (const QList<SnippetValue> choices = choicesFor(insertion); !choices.isEmpty()) {
            m_picker = { insertion, choices };
            return showPicker();
        }
        insertion.values.insert(insertion.remainingVariables.takeFirst(), {});
    }
    insert(insertion.snippet, insertion.values, insertion.start.position(), insertion.end.position());
}

void SnippetAutoCompleteController::showPicker()
{
    QList<SnippetValue> shown = m_picker->choices;
    shown.removeIf(
        [this](const SnippetValue &choice) { return !choice.sql.contains(m_picker->filter, Qt::CaseInsensitive); });
    if (shown.isEmpty()) {
        m_picker->filter.clear();
        shown = m_picker->choices;
    }
    putFullNameFirst(shown, m_picker->filter, &SnippetValue::name);
    QList<CompletionRow> rows;
    for (const SnippetValue &choice : std::as_const(shown))
        rows.append({ .text = choice.sql, .emphasis = m_picker->filter });
    const auto accept = [this, shown, insertion = m_picker->insertion](int row) mutable {
        insertion.values.insert(insertion.remainingVariables.takeFirst(), shown.at(row));
        advance(insertion);
    };
    m_list.show({ .rows = rows,
                  .style = pickerStyle,
                  .position = m_picker->insertion.start.position(),
                  .accept = accept,
                  .keepsSelectedRow = false });
}

void SnippetAutoCompleteController::insert(const Snippet &snippet, const QHash<QString, SnippetValue> &values,
                                           int start, int end)
{
    const auto [text, caret] = expandSnippet(snippet, values);
    replaceAsOneStep(*m_view, start, end, text);
    const qsizetype position = start + lengthWithStandIns(QStringView(text).left(caret));
    selectRange(*m_view, position, position);
}
