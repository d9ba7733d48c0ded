#pragma once

#include "editor/EditorLanguage.h"
#include "editor/completion/MongoAutoCompleteController.h"
#include "model/SchemaInfo.h"
#include "model/connection/Connection.h"

#include <QWidget>

class QMenu;
class QTextDocument;
class QueryTextView;
class TypingAssistant;
struct Snippet;

/// The editor of a SQL or MongoDB tab. While it has the focus it answers Command::executeQuery and
/// Command::executeSelection itself. Positions count the UTF-16 units that are shown.
class QueryEditorViewController final : public QWidget {
    Q_OBJECT
public:
    /// The document is one that another such editor has left, or else a new one.
    explicit QueryEditorViewController(EditorLanguage language = EditorLanguage::sql,
                                       std::shared_ptr<QTextDocument> document = nullptr);

    /// The text with its undo, which may outlive the editor.
    std::shared_ptr<QTextDocument> document() const;

    /// Takes time in a long text: ask when running or saving, never at each `textChanged`.
    QString text() const;
    QString selectedText() const;
    /// The selection, or all when nothing is selected.
    QString activeText() const;
    /// The start of the selection.
    int caret() const;

    // In place of all text, as one step to undo. The first text of an untouched editor, such as a restored one, is no
    // step: undoing never goes behind it.
    /// Reported, like the user's own edits. The caret ends behind the text.
    void setText(const QString &text);
    /// Not reported. The same text stays as it is, with what can be undone there.
    void replaceText(const QString &text, int caret);
    /// In place of the selection, or at the caret: there a query gets lines of its own where it would touch other words.
    /// Beside other statements a whole one stays one of its own, and is selected, so that the next run runs only that;
    /// what is typed or inserted next goes behind it. One step to undo, and reported.
    void insertText(const QString &text);
    /// The same, after asking for the snippet's variables.
    void insertSnippet(const Snippet &snippet);

    /// Requests the active text, unless that is blank.
    void executeQuery();
    /// Requests the selection, if there is one.
    void executeSelection();
    /// One step to undo, and reported. In MongoDB text that cannot be read it throws MongoFormatterError.
    void formatQuery();

    /// What is completed, and how the text is coloured.
    void setSchema(const Connection &connection, const SchemaInfo &schema);
    /// The owner sets its collections and capabilities.
    MongoAutoCompleteController &mongoAutoComplete();

signals:
    /// Exactly as it stands in the editor, not trimmed.
    void executeRequested(const QString &text);
    void textChanged();
    /// For the owner to add its items.
    void contextMenuOpening(QMenu &menu);

private:
    void showContextMenu(const QPoint &position);

    EditorLanguage m_language;
    std::optional<DatabaseType> m_dialect;
    QueryTextView *m_textView;
    TypingAssistant *m_assistant;
};
