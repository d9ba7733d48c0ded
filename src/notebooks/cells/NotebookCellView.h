#pragma once

#include "notebooks/document/NotebookDocument.h"
#include "ui/look/DesignTokens.h"

#include <QVariantAnimation>
#include <QWidget>

class Card;
class Label;
class QHBoxLayout;
class QPlainTextEdit;
class QToolButton;
class QVBoxLayout;

/// What all cells have: a gutter with a symbol and the cell's number, and a card whose editor grows with its text. A
/// cell reports what the user does, and never touches the document.
class NotebookCellView : public QWidget {
    Q_OBJECT
public:
    /// Room on every side for the glow of the focused cell.
    static constexpr int glowExtent = 6;

    const QString &cellId() const { return m_cellId; }
    QPlainTextEdit *editorTextView() const { return m_editor; }

    void setDisplayNumber(qsizetype number);
    /// Only the look; `takeKeyboard` moves the keyboard.
    void setFocused(bool isFocused);
    virtual void takeKeyboard();

    /// Takes this width, and the height that it then needs. For a view that is shown.
    void fitToWidth(int width);
    /// Good enough for the scroll bar until the view is made.
    static int estimatedHeight(const NotebookCell &cell);

signals:
    void sourceChanged(const QString &source);
    void deleteRequested();

protected:
    NotebookCellView(const NotebookCell &cell, QPlainTextEdit *editor);

    static Card *makeCard();

    bool isFocused() const { return m_isFocused; }
    /// After the focus has come or gone.
    virtual void updateStateIcon() = 0;
    QToolButton *stateIcon() const { return m_stateIcon; }
    /// Left of the button that deletes.
    QToolButton *addToolButton(const QString &symbolName, const QString &toolTip);
    /// For what stands in for the editor while that is hidden.
    void addBesideEditor(QWidget *widget);
    void addBelowCard(QWidget *widget);

    bool event(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    void fitEditor();
    void fadeToolbar(bool isShown);

    QString m_cellId;
    QPlainTextEdit *m_editor;
    QToolButton *m_stateIcon;
    Label *m_numberLabel;
    Card *m_editorCard;
    QHBoxLayout *m_cardRow;
    QWidget *m_toolbar;
    QVBoxLayout *m_column;
    QVariantAnimation m_glow;
    QVariantAnimation m_toolbarOpacity;
    bool m_isFocused = false;
};
