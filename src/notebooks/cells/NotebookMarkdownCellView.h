#pragma once

#include "notebooks/cells/NotebookCellView.h"

/// Prose, either as it is typed or with its emphasis, code and links styled.
class NotebookMarkdownCellView final : public NotebookCellView {
    Q_OBJECT
public:
    explicit NotebookMarkdownCellView(const NotebookCell &cell);

    void takeKeyboard() override;
    /// A blank text has nothing to preview, and stays in its editor.
    void showPreviewUnlessBlank();

protected:
    void updateStateIcon() override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    bool isPreviewMode() const;
    void setPreviewMode(bool isPreview);

    Label *m_preview;
    QToolButton *m_toggleButton;
};
