#pragma once

#include "ai/chat/answer/AnswerBlocks.h"
#include "ui/look/DesignTokens.h"

#include <QTextEdit>

/// Wrapped, selectable text that is as tall as it needs to be. Unlike a label it breaks long names, and text that
/// grows keeps its selection.
class ChatText final : public QTextEdit {
    Q_OBJECT
public:
    explicit ChatText(const QFont &font = DesignTokens::Font::body(),
                      DesignTokens::DynamicColor color = DesignTokens::Color::label);

    void setRuns(const StyledText &runs);
    void setPlain(const QString &text) { setRuns({ StyledRun { text } }); }
    /// Makes it as narrow as its text, but no wider than this.
    void fitWidth(int widest);

protected:
    bool viewportEvent(QEvent *event) override;
    void changeEvent(QEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    QTextCharFormat formatOf(const StyledRun &run) const;

    DesignTokens::DynamicColor m_color;
    StyledText m_runs;
};
