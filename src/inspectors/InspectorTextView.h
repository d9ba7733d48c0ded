#pragma once

#include "inspectors/json/JSONExtendedRenderer.h"
#include "ui/controls/TextField.h"

#include <QPlainTextEdit>
#include <QTimer>

/// Monospaced text to read and select, on the ground of its parent, in the colours of its tokens.
class InspectorTextView final : public TextField<QPlainTextEdit> {
    Q_OBJECT
public:
    explicit InspectorTextView(QWidget *parent = nullptr);

    /// The beginning shows at once; the rest of a long text follows between events.
    void setContent(JSONRenderedDocument content);

protected:
    void changeEvent(QEvent *event) override;

private:
    class Highlighter;

    /// Whole lines from the beginning of what is left.
    QString takePortion();
    void appendPortion();

    Highlighter *m_highlighter;
    QString m_text;
    /// The end of the text, which is not in the document yet.
    QStringView m_rest;
    QTimer m_appendTimer;
};
