/*
 * Finds rows of a tree by their text and sends mouse and key events to where they are shown. Every
 * action goes through `row`, which waits for the row to appear. Without a visible tree there are
 * no rows.
 */
#include "support/OutlineUser.h"

#include "support/Testing.h"
#include "support/Widgets.h"

static QModelIndexList visibleRows(const QTreeView *tree)
{
    QModelIndexList indexes;
    // `indexBelow` follows the rows as the view lays them out, so the children of a collapsed row
    // are left out.
    for (QModelIndex index = tree->model()->index(0, 0); index.isValid(); index = tree->indexBelow(index))
        indexes << index;
    return tree->isVisible() ? indexes : QModelIndexList();
}

QStringList OutlineUser::rows() const
{
    QStringList texts;
    for (const QModelIndex &index : visibleRows(tree)) {
        texts << index.data().toString();
        // One blank for each ancestor: a row on the third level gets two.
        for (QModelIndex above = index.parent(); above.isValid(); above = above.parent())
            texts.last().prepend(' ');
    }
    return texts;
}

QModelIndex OutlineUser::row(const QString &text) const
{
    QModelIndexList found;
    const auto isThere = [&] {
        // Collected anew on each try, because model indexes may not outlast a change of the model
        // while it waits.
        found = visibleRows(tree);
        found.removeIf([&text](const QModelIndex &index) { return index.data() != text; });
        return !found.isEmpty();
    };
    if (!eventually(isThere))
        throw Error("There is no row " + text + " among\n" + rows().join('\n'));
    return found.first();
}

void OutlineUser::click(const QString &text, Qt::MouseButton button)
{
    QTest::mouseClick(tree->viewport(), button, {}, tree->visualRect(row(text)).center());
}

void OutlineUser::doubleClick(const QString &text)
{
    click(text);
    // The row is looked up again, since the first click may have moved or rebuilt it.
    QTest::mouseDClick(tree->viewport(), Qt::LeftButton, {}, tree->visualRect(row(text)).center());
}

QMenu *OutlineUser::openMenu(const QString &text)
{
    click(text, Qt::RightButton);
    return openContextMenu(tree->viewport(), tree->visualRect(row(text)).center());
}

QStringList OutlineUser::titles(const QMenu *menu)
{
    QStringList texts;
    for (const QAction *action : menu->actions())
        texts << action->text().replace("&&", "&");
    return texts;
}

void OutlineUser::choose(QMenu *menu, const QString &title)
{
    // A failed assertion leaves only this function; the calling test goes on unless it checks for
    // that.
    ASSERT_TRUE(menu);
    ASSERT_THAT(titles(menu), testing::Contains(title));
    // Makes the entry the current one, so that Return triggers it as it would for a user at the
    // keyboard.
    menu->setActiveAction(menu->actions().at(titles(menu).indexOf(title)));
    QTest::keyClick(menu, Qt::Key_Return);
}
