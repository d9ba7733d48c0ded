#pragma once

#include "editor/highlighting/SyntaxRules.h"
#include "ui/DesignTokens.h"

#include <QObject>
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
    SyntaxHighlighter(QPlainTextEdit *view, EditorLanguage language);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void summariseChangedLines(int position, int removed, int added);
    void colorVisibleLines();
    void colorLine(QTextBlock block, Spans openBefore, Spans closedLater);

    QPlainTextEdit *m_view;
    EditorLanguage m_language;
    bool m_isEnabled = true;
    std::vector<LineSummary> m_lines;
};
