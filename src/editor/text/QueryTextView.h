#pragma once

#include "editor/EditorLanguage.h"

#include <QPlainTextEdit>
#include <functional>

class QLabel;
class SyntaxHighlighter;

/// The text area of an editor: coloured, shaped by the user's editor settings, and exact about what it holds. Read it
/// with the functions of DocumentText.h.
class QueryTextView : public QPlainTextEdit {
    Q_OBJECT
public:
    /// The document is one that another such view has left, or else a new one.
    explicit QueryTextView(EditorLanguage language, QWidget *parent = nullptr,
                           std::shared_ptr<QTextDocument> document = nullptr);

    /// The text with its undo, which may outlive the view.
    const std::shared_ptr<QTextDocument> &sharedDocument() const { return m_document; }

    /// The lines that an empty view shows.
    void setHint(const QString &hint);
    void setDialect(DatabaseType dialect);

    /// Selects what the program has inserted, so that it can be run alone. Whatever is typed or inserted next goes behind
    /// it and not in its place.
    void selectInserted(qsizetype start, qsizetype end);
    /// Puts the caret behind what is still selected so.
    void leaveInserted();

    /// True while a character is typed or erased, as opposed to pasting, undoing and moving the caret.
    bool isTyping() const { return m_isTyping; }

signals:
    /// After such a keystroke is through.
    void typed();

protected:
    bool event(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void inputMethodEvent(QInputMethodEvent *event) override;
    QMimeData *createMimeDataFromSelection() const override;
    void insertFromMimeData(const QMimeData *source) override;

private:
    void type(const std::function<void()> &edit);
    void pressTab(QKeyEvent *event);
    void indentLines(const QTextCursor &selection, bool outwards);
    void insert(const QString &text);
    QString blanksToNextTabStop() const;
    void applySettings();
    void layOutMargins();
    void paintMargins();

    const std::shared_ptr<QTextDocument> m_document;
    SyntaxHighlighter *m_highlighter = nullptr;
    QLabel *m_hint;
    /// 0 without line numbers.
    int m_gutterWidth = 0;
    bool m_isTyping = false;
    bool m_isInsertedSelected = false;
};
