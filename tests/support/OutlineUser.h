#pragma once

#include <QMenu>
#include <QTreeView>

/// For fixtures: uses a tree and its menus as a user would, by what the rows say.
class OutlineUser {
protected:
    /// The rows that can be scrolled to, indented by one blank for each level.
    QStringList rows() const;
    /// The first of them with this text; waits for it.
    QModelIndex row(const QString &text) const;
    void click(const QString &text, Qt::MouseButton button = Qt::LeftButton);
    void doubleClick(const QString &text);
    /// Null when the row has none.
    QMenu *openMenu(const QString &text);
    static QStringList titles(const QMenu *menu);
    static void choose(QMenu *menu, const QString &title);

    QTreeView *tree = nullptr;
};
