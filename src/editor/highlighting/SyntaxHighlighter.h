#pragma once

#include "editor/highlighting/Spans.h"
#include "editor/highlighting/SyntaxRules.h"
#include "ui/look/DesignTokens.h"

#include <QObject>
#include <optional>
#include <vector>

class QPlainTextEdit;
class QTextBlock;

DesignTokens::DynamicColor syntaxColor(SyntaxRole role);

/// Colours the lines of a text view as they come into sight. An edit reads only the lines that it changed, so the
/// length of the text does not matter. Colours make no step to undo and count as no change of the text.
class SyntaxHighlighter final : public QObject {
    Q_OBJECT
public:
    /// Lives as long as the view.
    SyntaxHighlighter(QPlainTextEdit *view, DatabaseType dialect);

    void setDialect(DatabaseType dialect);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    /// What a line did to the spans when it was last read, which holds for as long as the same one is open before it.
    struct LineSummary {
        std::optional<Span> openBefore;
        Span openAfter = Span::none;
        bool closes = false;
    };

    void forgetChangedLines(int position, int removed, int added);
    LineSpans spansOf(const QTextBlock &block, Span openBefore) const;
    const LineSummary &summaryOf(int line, Span openBefore);
    bool isClosedAfter(int line, Span open);
    void colorVisibleLines();
    void colorLine(QTextBlock block, Span openBefore, bool isClosedLater);

    QPlainTextEdit *m_view;
    DatabaseType m_dialect;
    bool m_isEnabled = true;
    std::vector<LineSummary> m_lines;
};
