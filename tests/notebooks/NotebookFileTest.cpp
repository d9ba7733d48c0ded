/*
 * Follows one notebook file through saves while something else rewrites or renames it. A save that
 * meets foreign content or a missing file throws, and the text goes into the store's folder as a
 * separate notebook. The steps build on each other, so their order matters.
 */
#include "notebooks/document/NotebookFile.h"

#include "notebooks/document/NotebookFormat.h"
#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QFile>

static NotebookDocument notebookOf(const QString &source)
{
    return { .cells = { { .id = "only", .source = source } } };
}
static QString sourceIn(const QString &path) { return readNotebook(path).cells.first().source; }

TEST(NotebookFile, KeepsBothVersionsWhenAnotherProgramHasChangedTheFile)
{
    NotebookStore store(TestRun::makeFolder());
    const QString path = TestRun::makeFolder() + "/report.bnnotebook";
    writeNotebook(notebookOf("old"), path);
    NotebookFile file(store, QUuid::createUuid(), path);
    wait(file.read());

    // A new date alone is no change.
    QFile touched(path);
    ASSERT_TRUE(touched.open(QFile::ReadWrite)
                && touched.setFileTime(QDateTime::currentDateTime().addDays(-1), QFile::FileModificationTime));
    // This throws if the file's date is compared instead of its content.
    wait(file.save(notebookOf("old")));

    writeNotebook(notebookOf("a colleague's"), path);
    EXPECT_THROW(wait(file.save(notebookOf("mine"))), FileError);
    EXPECT_EQ(sourceIn(path), "a colleague's");
    // The list is read again from the folder before it is inspected.
    store.refresh();
    ASSERT_EQ(store.notebooks().size(), 1);
    EXPECT_EQ(sourceIn(store.notebooks().first().path), "mine");

    // The user has the last word, and our own writes count as no change, but a new name does.
    wait(file.saveAs(notebookOf("mine"), path));
    wait(file.save(notebookOf("mine, longer")));
    store.refresh();
    // Saving over the colleague's version has also removed the copy kept in the store.
    EXPECT_TRUE(store.notebooks().isEmpty());
    QFile::rename(path, path + ".old");
    EXPECT_THROW(wait(file.save(notebookOf("mine again"))), FileError);
    // The failed save must not bring the old name back.
    EXPECT_FALSE(QFile::exists(path));
    store.refresh();
    ASSERT_EQ(store.notebooks().size(), 1);
    EXPECT_EQ(sourceIn(store.notebooks().first().path), "mine again");
}
