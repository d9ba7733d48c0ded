#include "platform/Files.h"

#include "support/FullDisk.h"
#include "support/Testing.h"

#include <QDir>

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
        EXPECT_EQ(failure, "Could not write " + path + ": File too large") << size << ' ' << room;
        EXPECT_TRUE(readFile(path) == "old");
        EXPECT_EQ(folder.entryList(QDir::Files), QStringList { "kept" });
    }
}
