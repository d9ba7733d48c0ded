#pragma once

#include "editor/snippets/SnippetExpansion.h"

#include <QHash>
#include <QObject>
#include <QTextCursor>

class CompletionList;
class QKeyEvent;
class QPlainTextEdit;
class CompletionNames;
struct Excerpt;

/// Offers snippets for the word before the caret and inserts them. For a snippet with variables the list turns into a
/// picker that asks for one after the other, with a filter that the user types.
class SnippetAutoCompleteController final : public QObject {
    Q_OBJECT
public:
    SnippetAutoCompleteController(QPlainTextEdit *view, CompletionList &list, const CompletionNames &names);

    /// Only those with a keyword are offered.
    void setSnippets(QList<Snippet> snippets);

    bool isOffering() const { return m_isOffering; }
    bool isPicking() const { return m_picker.has_value(); }

    void textDidChange(const Excerpt &excerpt);
    /// In place of the selection.
    void insertSnippet(const Snippet &snippet);
    /// Replaces a keyword before the caret without asking for variables; false when there is none.
    bool expandKeyword(const Excerpt &excerpt);
    /// Letters, digits, "_" and Backspace go to the picker's filter; false for other keys.
    bool typeIntoPicker(const QKeyEvent &key);

private:
    struct Insertion {
        Snippet snippet;
        // Cursors, because the user may go on typing while the picker is open.
        QTextCursor start;
        QTextCursor end;
        QStringList remainingVariables;
        QHash<QString, SnippetValue> values;
    };
    struct Picker {
        /// The first of its remaining variables is asked for.
        Insertion insertion;
        QList<SnippetValue> choices;
        QString filter;
    };

    Insertion insertionOver(const Snippet &snippet, int start, int end) const;
    QList<SnippetValue> choicesFor(const Insertion &insertion) const;
    void advance(Insertion insertion);
    void showPicker();
    void insert(const Snippet &snippet, const QHash<QString, SnippetValue> &values, int start, int end);

    QPlainTextEdit *m_view;
    CompletionList &m_list;
    const CompletionNames &m_names;
    QList<Snippet> m_snippets;
    bool m_isOffering = false;
    std::optional<Picker> m_picker;
};
