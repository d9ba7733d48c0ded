#pragma once

#include "model/store/Snippet.h"
#include "ui/overlays/Sheet.h"

class Label;
class QLineEdit;
class QPlainTextEdit;

/// The form for a new or a changed snippet. It stores nothing and stays open on Save: whoever presents it closes it
/// once the snippet is stored, or tells why it was not.
class SnippetEditorView final : public Sheet {
    Q_OBJECT
public:
    SnippetEditorView(const std::optional<Snippet> &existingSnippet, QWidget *window);

    void showRefusal(const QString &reason);

signals:
    void saveRequested(const Snippet &snippet);

private:
    QLayout *makeSQLColumn();
    void updateSaveButton();
    void save();

    Snippet m_snippet;
    QLineEdit *m_name;
    QLineEdit *m_keyword;
    QLineEdit *m_folder;
    QLineEdit *m_description;
    QPlainTextEdit *m_sql;
    Label *m_refusal;
    QPushButton *m_saveButton;
    bool m_isSaving = false;
};
