#pragma once

#include "inspectors/json/JSONExtendedRenderer.h"

#include <QPlainTextEdit>

/// Monospaced text to read and select, on the ground of its parent, in the colours of its tokens.
class InspectorTextView final : public QPlainTextEdit {
    Q_OBJECT
public:
    explicit InspectorTextView(QWidget *parent = nullptr);

    void setContent(JSONRenderedDocument content);

protected:
    void changeEvent(QEvent *event) override;

private:
    class Highlighter;
    Highlighter *m_highlighter;
};
