#include "editor/snippets/SnippetEditorView.h"

#include "editor/text/DocumentText.h"
#include "editor/text/QueryTextView.h"
#include "ui/Labels.h"
#include "ui/look/Look.h"

#include <QLineEdit>
#include <QPainter>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

constexpr int labelGap = 4;

/// Gives a text area the border of a field.
class FieldFrame final : public QWidget {
public:
    explicit FieldFrame(QWidget *content)
    {
        auto *layout = new QVBoxLayout(this);
        layout->setContentsMargins(3, 3, 3, 3);
        layout->addWidget(content);
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        Look::drawPanel(painter, rect(), Color::textBackground, Color::controlBorder, Metric::controlRadius);
    }
};

QLineEdit *makeField(const char *objectName, const QString &text, const QString &placeholder)
{
    auto *field = new QLineEdit(text);
    field->setObjectName(objectName);
    field->setPlaceholderText(placeholder);
    return field;
}

QLayout *titled(const QString &title, QLineEdit *field)
{
    field->setAccessibleName(title);
    auto *column = new QVBoxLayout;
    column->setSpacing(labelGap);
    column->addWidget(new Label(title, Font::caption(), Color::secondaryLabel));
    column->addWidget(field);
    return column;
}

}

SnippetEditorView::SnippetEditorView(const std::optional<Snippet> &existingSnippet, QWidget *window)
    : Sheet(existingSnippet ? "Edit Snippet" : "New Snippet", window),
      m_snippet(existingSnippet.value_or(Snippet())),
      m_name(makeField("snippetName", m_snippet.name, "e.g. Select All Users")),
      m_keyword(makeField("snippetKeyword", m_snippet.keyword, "e.g. selu")),
      m_folder(makeField("snippetFolder", m_snippet.folder, "e.g. Queries/Users")),
      m_description(makeField("snippetDescription", m_snippet.description, "Optional description")),
      m_sql(new QueryTextView(EditorLanguage::sql)),
      m_refusal(new Label({}, Font::body(), Color::error))
{
    setFixedWidth(500);
    auto *firstRow = new QHBoxLayout;
    firstRow->setSpacing(Metric::gap);
    firstRow->addLayout(titled("Name", m_name), 1);
    firstRow->addLayout(titled("Keyword (Tab to expand)", m_keyword));
    m_keyword->setFixedWidth(140);
    content()->addLayout(firstRow);
    content()->addLayout(titled("Folder", m_folder));
    content()->addLayout(titled("Description", m_description));
    content()->addLayout(makeSQLColumn(), 1);

    m_refusal->setObjectName("snippetRefusal");
    m_refusal->setWordWrap(true);
    m_refusal->hide();
    footer()->addWidget(m_refusal);

    QPushButton *cancel = addButton("Cancel");
    m_saveButton = addDefaultButton("Save");
    m_saveButton->setObjectName("saveSnippet");
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(m_saveButton, &QPushButton::clicked, this, &SnippetEditorView::save);
    // In the body, Return breaks the line.
    new QShortcut(Qt::CTRL | Qt::Key_Return, this, m_saveButton, &QPushButton::click);
    connect(m_name, &QLineEdit::textChanged, this, &SnippetEditorView::updateSaveButton);
    connect(m_sql, &QPlainTextEdit::textChanged, this, &SnippetEditorView::updateSaveButton);
    updateSaveButton();
    m_name->setFocus();
}

void SnippetEditorView::showRefusal(const QString &reason)
{
    m_refusal->setText(reason);
    m_refusal->show();
    m_isSaving = false;
}

QLayout *SnippetEditorView::makeSQLColumn()
{
    m_sql->setObjectName("snippetSQL");
    m_sql->setAccessibleName("SQL");
    m_sql->setFont(Font::code());
    m_sql->setTabChangesFocus(true);
    loadText(*m_sql, m_snippet.sql);
    m_sql->setFixedHeight(132);

    auto *header = new QHBoxLayout;
    header->addWidget(new Label("SQL", Font::caption(), Color::secondaryLabel), 1);
    header->addWidget(
        new Label("Variables: ${table} ${schema} ${database} ${date}", Font::footnote(), Color::tertiaryLabel));
    auto *column = new QVBoxLayout;
    column->setSpacing(labelGap);
    column->addLayout(header);
    column->addWidget(new FieldFrame(m_sql));
    return column;
}

void SnippetEditorView::updateSaveButton()
{
    m_saveButton->setEnabled(!m_name->text().isEmpty() && !m_sql->document()->isEmpty());
}

void SnippetEditorView::save()
{
    if (std::exchange(m_isSaving, true))
        return;
    m_snippet.name = m_name->text();
    m_snippet.keyword = m_keyword->text();
    m_snippet.folder = m_folder->text();
    m_snippet.description = m_description->text();
    m_snippet.sql = wholeText(*m_sql->document());
    emit saveRequested(m_snippet);
}
