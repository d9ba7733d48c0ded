#pragma once

#include "model/store/Snippet.h"

#include <QStyledItemDelegate>

/// Draws the rows of the snippet picker: name, keyword and folder over the beginning of the text.
class SnippetRowDelegate final : public QStyledItemDelegate {
public:
    explicit SnippetRowDelegate(const QList<Snippet> &snippets) : m_snippets(snippets) { }

    QSize sizeHint(const QStyleOptionViewItem &, const QModelIndex &) const override { return { 0, 50 }; }
    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;

private:
    const QList<Snippet> &m_snippets;
};
