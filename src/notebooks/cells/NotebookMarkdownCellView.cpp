#include "notebooks/cells/NotebookMarkdownCellView.h"

#include "editor/text/DocumentText.h"
#include "markdown/MarkdownHTML.h"
#include "markdown/OpenableLink.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/controls/TextField.h"

#include <QDesktopServices>
#include <QPlainTextEdit>
#include <QToolButton>

using namespace DesignTokens;

static QPlainTextEdit *makeProseEditor()
{
    auto *editor = new TextField<QPlainTextEdit>;
    editor->setFrameShape(QFrame::NoFrame);
    editor->setFont(Font::bodyLarge());
    editor->setCursorWidth(2);
    editor->setPlaceholderText("Write markdown…");
    setTextMargin(*editor->document(), Metric::gap);
    keepWrappedLinesInPlace(*editor);
    return editor;
}

static void openLink(const QString &link)
{
    if (const QUrl url = openableLink(link); !url.isEmpty())
        QDesktopServices::openUrl(url);
}

NotebookMarkdownCellView::NotebookMarkdownCellView(const NotebookCell &cell)
    : NotebookCellView(cell, makeProseEditor()),
      m_preview(new Label({}, Font::bodyLarge())),
      m_toggleButton(addToolButton("eye", {}))
{
    stateIcon()->setAttribute(Qt::WA_TransparentForMouseEvents);

    m_preview->setObjectName("markdownPreview");
    m_preview->setTextFormat(Qt::RichText);
    m_preview->setWordWrap(true);
    m_preview->setAlignment(Qt::AlignTop);
    m_preview->setContentsMargins(Metric::gap, Metric::gap, Metric::gap, Metric::gap);
    m_preview->setMinimumWidth(1); // a word of any length must not widen the cell
    m_preview->installEventFilter(this);
    connect(m_preview, &QLabel::linkActivated, openLink);
    addBesideEditor(m_preview);

    connect(m_toggleButton, &QToolButton::clicked, this,
            [this] { isPreviewMode() ? takeKeyboard() : setPreviewMode(true); });
    setPreviewMode(!cell.source.trimmed().isEmpty());
}

void NotebookMarkdownCellView::takeKeyboard()
{
    setPreviewMode(false);
    NotebookCellView::takeKeyboard();
}

void NotebookMarkdownCellView::showPreviewUnlessBlank()
{
    if (!isPreviewMode() && !wholeText(*editorTextView()->document()).trimmed().isEmpty())
        setPreviewMode(true);
}

void NotebookMarkdownCellView::updateStateIcon()
{
    stateIcon()->setIcon(
        symbol(isPreviewMode() ? "doc.text" : "text.alignleft", isFocused() ? Color::accent : Color::tertiaryLabel));
    stateIcon()->setAccessibleName(isPreviewMode() ? "Markdown preview" : "Markdown");
}

bool NotebookMarkdownCellView::eventFilter(QObject *, QEvent *event)
{
    if (event->type() != QEvent::MouseButtonDblClick)
        return false;
    takeKeyboard();
    return true;
}

bool NotebookMarkdownCellView::isPreviewMode() const { return editorTextView()->isHidden(); }

void NotebookMarkdownCellView::setPreviewMode(bool isPreview)
{
    if (isPreview) {
        // The empty lines at its end would only make the card tall.
        QString text = wholeText(*editorTextView()->document());
        while (text.endsWith('\n'))
            text.chop(1);
        m_preview->setText(
            QString("<style>code { font-family: '%1'; font-size: 13px }</style>").arg(Font::code().family())
            + inlineMarkdownAsRichText(text));
        if (editorTextView()->hasFocus())
            setFocus(); // else the keyboard would leap to another cell
    }
    m_preview->setVisible(isPreview);
    editorTextView()->setHidden(isPreview);
    const QString action = isPreview ? "Edit markdown" : "Preview markdown";
    m_toggleButton->setIcon(symbol(isPreview ? "pencil" : "eye"));
    m_toggleButton->setToolTip(action);
    m_toggleButton->setAccessibleName(action);
    updateStateIcon();
}
