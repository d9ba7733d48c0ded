#include "platform/files/Files.h"

#include "support/FullDisk.h"
#include "support/Testing.h"

#include <QDir>
#include <sys/stat.h>

TEST(Files, StayAsTheyWereWhenTheDiskIsFull)
{
    const QDir folder(TestRun::makeFolder());
    const QString path = folder.filePath("kept");
    writeFileAtomically(path, "old");
    // Small contents fail only when the buffer is flushed, large ones while they are written.
    const std::pair<int, rlim_t> sizesAndRoom[] { { 10, 0 }, { 10, 9 }, { 100'000, 50'000 }, { 100'000, 99'999 } };
    for (const auto &[size, room] : sizesAndRoom) {
        const QString failure = failureOf([&] {
            const FullDisk disk(room);
            writeFileAtomically(path, QByteArray(size, 'x'));
        });
        EXPECT_EQ(failure, "Could not write " + path + ": " + qt_error_string(EFBIG)) << size << ' ' << room;
        EXPECT_TRUE(readFile(path) == "old");
        EXPECT_EQ(folder.entryList(QDir::Files), QStringList { "kept" });
    }
}

TEST(Files, NobodyWaitsForANamedPipe)
{
    const QString path = TestRun::makeFolder() + "/pipe";
    ASSERT_EQ(mkfifo(qPrintable(path), 0600), 0);
    EXPECT_EQ(failureOf([&path] { readFile(path); }), "Could not read " + path + ": it is a named pipe");
}

TEST(Files, OfAProjectAreReadOnlyIfPlainAndOfAReasonableSize)
{
    const QDir folder(TestRun::makeFolder());
    const auto path = [&folder](const QString &name) { return folder.filePath(name); };
    writeFileAtomically(path("plain"), "text");
    writeFileAtomically(path("huge"), "text");
    ASSERT_TRUE(QFile::resize(path("huge"), (2 << 20) + 1));
    folder.mkdir("folder");
    ASSERT_EQ(mkfifo(qPrintable(path("pipe")), 0600), 0);
    for (const auto &[name, target] : { std::pair { "link", path("plain") },
                                        { "dangling", path("gone") },
                                        { "device", "/dev/zero" },
                                        { "endless", "/proc/self/pagemap" } })
        QFile::link(target, path(name));

    for (const QString name : { "plain", "link" })
        EXPECT_EQ(readProjectFile(path(name), 4), "text") << name;
    for (const QString name : { "missing", "dangling" })
        EXPECT_EQ(readProjectFile(path(name)), std::nullopt) << name;
    for (const QString name : { "folder", "pipe", "device" })
        EXPECT_EQ(failureOf([&] { readProjectFile(path(name)); }), "Cannot read " + path(name) + ": it is not a file");
    EXPECT_EQ(failureOf([&] { readProjectFile(path("huge"), 2 << 20); }),
              "Cannot read " + path("huge") + ": it is larger than 2 MB");
    EXPECT_EQ(readProjectFile(path("endless")), "");
}
