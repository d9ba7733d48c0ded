#include "editor/text/QueryTextView.h"

#include "editor/highlighting/SyntaxHighlighter.h"
#include "editor/text/DocumentText.h"
#include "editor/text/StandIns.h"
#include "model/UserSettings.h"
#include "ui/controls/TextField.h"
#include "ui/overlays/LongPaste.h"

#include <QLabel>
#include <QMimeData>
#include <QPainter>
#include <QTextBlock>
#include <QThread>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

constexpr int narrowestGutter = 40;
constexpr int numberInset = 7;

std::shared_ptr<QTextDocument> makeDocument()
{
    auto *document = new QTextDocument;
    setTextMargin(*document, 0);
    // The last to hold it may be a thread that saves the tabs.
    return { document, [](QTextDocument *document) {
                // A document must be deleted in its own thread; from another one, deleteLater
                // leaves that to its event loop.
                document->thread() == QThread::currentThread() ? delete document : document->deleteLater();
            } };
}

}

QueryTextView::QueryTextView(EditorLanguage language, QWidget *parent, std::shared_ptr<QTextDocument> document)
    : QPlainTextEdit(parent),
      m_document(document ? std::move(document) : makeDocument()),
      m_hint(new QLabel)
{
    auto *textLayout = new QPlainTextDocumentLayout(m_document.get()); // the former belongs to the view that has gone
    textLayout->setPaintDevice(viewport());
    m_document->setDocumentLayout(textLayout);
    // Refuses a document without a QPlainTextDocumentLayout, so the layout has to be set before.
    setDocument(m_document.get());
    m_highlighter = new SyntaxHighlighter(this, assumedDialect(language));
    setFrameShape(NoFrame);
    setCursorWidth(2);
    keepWrappedLinesInPlace(*this);

    m_hint->setObjectName("editorHint");
    m_hint->setTextFormat(Qt::PlainText);
    m_hint->setFont(Font::monoSmall());
    m_hint->setForegroundRole(QPalette::PlaceholderText);
    m_hint->setAlignment(Qt::AlignTop);
    m_hint->setWordWrap(true);
    m_hint->setAttribute(Qt::WA_TransparentForMouseEvents);
    auto *layout = new QVBoxLayout(viewport());
    layout->setContentsMargins(4, 1, 0, 0);
    // This makes the hint a child of the viewport, which owns it from here on.
    layout->addWidget(m_hint);
    const auto showHint = [this] { m_hint->setVisible(m_document->isEmpty()); };
    // A document taken over may hold text already, and no textChanged would tell of it.
    showHint();
    connect(this, &QPlainTextEdit::textChanged, this, showHint);

    connect(this, &QPlainTextEdit::selectionChanged, this, [this] { m_isInsertedSelected = false; });
    connect(this, &QPlainTextEdit::blockCountChanged, this, &QueryTextView::layOutMargins);
    // The gutter lies outside the viewport, so it has to be repainted along with it when the text
    // scrolls or changes.
    connect(this, &QPlainTextEdit::updateRequest, this, [this] { update(0, 0, m_gutterWidth, height()); });

    const auto follow
        = [this](const auto &...keys) { (settings().observe(keys, this, [this] { applySettings(); }), ...); };
    // editorInsertSpaces needs no observer, as it is read at each Tab.
    follow(UserSettings::editorFontSize, UserSettings::editorTabSize, UserSettings::editorWordWrap,
           UserSettings::editorLineNumbers);
    applySettings();
}

void QueryTextView::setHint(const QString &hint) { m_hint->setText(hint); }

void QueryTextView::setDialect(DatabaseType dialect) { m_highlighter->setDialect(dialect); }

void QueryTextView::selectInserted(qsizetype start, qsizetype end)
{
    selectRange(*this, start, end);
    // Only after selectRange, whose selectionChanged would clear the mark again.
    m_isInsertedSelected = true;
}

void QueryTextView::leaveInserted()
{
    if (!m_isInsertedSelected)
        return;
    QTextCursor cursor = textCursor();
    // The caret stays at the end that selectInserted was given, and the selectionChanged that
    // follows clears the mark.
    cursor.clearSelection();
    setTextCursor(cursor);
}

bool QueryTextView::event(QEvent *event)
{
    // The text is painted through the viewport's own events, so a Paint that arrives here concerns
    // only what lies around it.
    if (event->type() != QEvent::Paint)
        return QPlainTextEdit::event(event);
    paintMargins();
    return true;
}

void QueryTextView::keyPressEvent(QKeyEvent *event)
{
    // The key of a button that is not there now, such as Alt+R. AltGr is another modifier.
    if (event->modifiers() & Qt::AltModifier && event->key() >= Qt::Key_A && event->key() <= Qt::Key_Z)
        return event->ignore();
    const bool isCharacter
        = !event->text().isEmpty() && event->text().front().isPrint() && !(event->modifiers() & Qt::ControlModifier);
    // Backspace and Delete are not characters here, so they erase the inserted text that is still
    // selected.
    if (isCharacter)
        leaveInserted();
    if (isCharacter || event->key() == Qt::Key_Backspace || event->key() == Qt::Key_Delete)
        type([&] { QPlainTextEdit::keyPressEvent(event); });
    else if (event->matches(QKeySequence::InsertLineSeparator))
        type([this] { insert("\n"); }); // Qt would type U+2028, which no server takes for the end of a line
    else if (event->matches(QKeySequence::InsertParagraphSeparator))
        insert("\n");
    else if (event->key() == Qt::Key_Tab || event->key() == Qt::Key_Backtab)
        pressTab(event);
    else
        QPlainTextEdit::keyPressEvent(event);
}

/// Tab belongs to the text, so the keyboard leaves with Shift+Tab and Ctrl+Tab.
void QueryTextView::pressTab(QKeyEvent *event)
{
    const bool goesBack = event->key() == Qt::Key_Backtab || event->modifiers() & Qt::ShiftModifier;
    const QTextCursor selection = textCursor();
    const QTextBlock firstLine = document()->findBlock(selection.selectionStart());
    // One line counts when all but its outer blanks is selected: "SELECT 1" in "  SELECT 1" is
    // indented, while "1" alone is replaced by the tab.
    const bool hasLines = selection.hasSelection()
        && (firstLine != document()->findBlock(selection.selectionEnd())
            || selection.selectedText().trimmed() == firstLine.text().trimmed());
    // With Ctrl the focus moves on even if lines are selected.
    if (hasLines && !tabChangesFocus() && !(event->modifiers() & Qt::ControlModifier))
        indentLines(selection, goesBack);
    else if (goesBack || event->modifiers() & Qt::ControlModifier)
        QAbstractScrollArea::focusNextPrevChild(!goesBack); // that of a text view refuses
    else if (settings().value(UserSettings::editorInsertSpaces))
        insertPlainText(blanksToNextTabStop());
    else
        QPlainTextEdit::keyPressEvent(event);
}

/// Selected lines, or one as a whole, would else be replaced by a tab.
void QueryTextView::indentLines(const QTextCursor &selection, bool outwards)
{
    const int tabSize = settings().value(UserSettings::editorTabSize);
    const QString indent = settings().value(UserSettings::editorInsertSpaces) ? QString(tabSize, ' ') : QString('\t');
    QTextCursor edit(document());
    edit.beginEditBlock();
    // The selection's cursor moves along with the edits, so its end stays right. A line at whose
    // very start the selection ends is left out.
    for (QTextBlock line = document()->findBlock(selection.selectionStart());
         line.isValid() && line.position() < selection.selectionEnd(); line = line.next()) {
        const QString text = line.text();
        // An empty line would get nothing but blanks, and a block that continues a long line has
        // no beginning to indent.
        if (text.isEmpty() || continuesLine(line))
            continue;
        edit.setPosition(line.position());
        if (!outwards) {
            edit.insertText(indent, {}); // without the format of a stand-in
            continue;
        }
        const auto firstOther = std::find_if_not(text.begin(), text.end(), [](QChar c) { return c == ' '; });
        // With a tab size of 4, six blanks lose four, two lose both, and a leading tab goes alone,
        // whatever blanks follow it.
        const int blanks = text.startsWith('\t') ? 1 : std::min(tabSize, int(firstOther - text.begin()));
        edit.setPosition(line.position() + blanks, QTextCursor::KeepAnchor);
        edit.removeSelectedText();
    }
    edit.endEditBlock();
}

void QueryTextView::inputMethodEvent(QInputMethodEvent *event)
{
    // A composition would replace the selection just as a character does.
    if (!event->preeditString().isEmpty() || !event->commitString().isEmpty())
        leaveInserted();
    // Text still being composed is not part of the document yet, so only a commit counts as
    // typing.
    if (event->commitString().isEmpty())
        QPlainTextEdit::inputMethodEvent(event);
    else
        type([&] { QPlainTextEdit::inputMethodEvent(event); });
}

QMimeData *QueryTextView::createMimeDataFromSelection() const
{
    auto *data = new QMimeData;
    data->setText(selectedText(textCursor()));
    return data;
}

void QueryTextView::insertFromMimeData(const QMimeData *source)
{
    if (!source || !source->hasText())
        return;
    const QString text = source->text();
    // Where this returns true, inserting is left to the callback, which holds its own copy of the
    // text because the source may be gone by then.
    if (!askBeforeLongPaste(this, text, [this, text] { insert(text); }))
        insert(text);
}

void QueryTextView::insert(const QString &text)
{
    leaveInserted();
    QTextCursor cursor = textCursor();
    insertWithStandIns(cursor, text);
    setTextCursor(cursor);
}

void QueryTextView::type(const std::function<void()> &edit)
{
    m_isTyping = true;
    // Slots that run on textChanged during the edit find isTyping() true; those of typed() find it
    // false again.
    edit();
    m_isTyping = false;
    ensureCursorVisible();
    emit typed();
}

QString QueryTextView::blanksToNextTabStop() const
{
    const int tabSize = settings().value(UserSettings::editorTabSize);
    // The blanks replace the selection, so the column is counted up to its start.
    const int caret = textCursor().selectionStart();
    const QTextBlock line = document()->findBlock(caret);
    int column = 0;
    // A tab reaches to the next stop, and a surrogate pair counts once. With a tab size of 4, a
    // tab and "ab" lead to column 6, so 2 blanks are returned; at a stop it is the full 4.
    for (const QChar character : line.text().first(caret - line.position()))
        column += character == '\t' ? tabSize - column % tabSize : !character.isLowSurrogate();
    return QString(tabSize - column % tabSize, ' ');
}

void QueryTextView::applySettings()
{
    setFont(Font::monospaced(settings().value(UserSettings::editorFontSize)));
    // Measured in the font set just before, so the order matters.
    setTabStopDistance(QFontMetricsF(font()).horizontalAdvance(' ') * settings().value(UserSettings::editorTabSize));
    setLineWrapMode(settings().value(UserSettings::editorWordWrap) ? WidgetWidth : NoWrap);
    layOutMargins();
}

void QueryTextView::layOutMargins()
{
    // With digits 6 wide, 999 blocks need 18 + 14 = 32 and get the least width of 40; 10,000 need
    // 30 + 14 = 44.
    const int widestNumber
        = QFontMetrics(Font::caption()).horizontalAdvance('0') * int(QString::number(blockCount()).size());
    m_gutterWidth = settings().value(UserSettings::editorLineNumbers)
        ? std::max(narrowestGutter, widestNumber + 2 * numberInset)
        : 0;
    const QMargins margins(m_gutterWidth + Metric::gap, Metric::gap, Metric::gap, 0);
    // New margins lay out the viewport again, which is spared while the number of digits stays the
    // same.
    if (margins != viewportMargins())
        setViewportMargins(margins);
}

void QueryTextView::paintMargins()
{
    QPainter painter(this);
    painter.fillRect(rect(), Color::textBackground);
    if (m_gutterWidth == 0)
        return;
    painter.fillRect(QRect(m_gutterWidth - 1, 0, 1, height()), Color::separator);
    // Keeps the number of a line that is partly scrolled out from showing in the top margin.
    painter.setClipRect(0, viewport()->y(), m_gutterWidth, viewport()->height());
    painter.setFont(Font::caption());

    const QTextCursor selection = textCursor();
    qreal top = viewport()->y() + contentOffset().y();
    int number = lineNumberOf(firstVisibleBlock()) - !continuesLine(firstVisibleBlock());
    for (QTextBlock line = firstVisibleBlock(); line.isValid() && top < height(); line = line.next()) {
        // Without a selection both ends are the caret, so its line alone is drawn in the stronger
        // colour.
        const bool isSelected = line.position() <= selection.selectionEnd()
            && line.position() + line.length() > selection.selectionStart();
        painter.setPen(isSelected ? Color::label : Color::tertiaryLabel);
        painter.drawText(QRectF(0, top, m_gutterWidth - numberInset, fontMetrics().height()),
                         Qt::AlignRight | Qt::AlignVCenter,
                         continuesLine(line) ? QString("·") : QString::number(++number));
        // The height covers all rows of a wrapped line, whose number stands beside the first.
        top += blockBoundingRect(line).height();
    }
}
