#include "platform/AvailableMemory.h"

#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QDir>

TEST(AvailableMemory, IsTheLeastThatTheMachineAndEachGroupLeave)
{
    using Files = QList<std::pair<QString, QByteArray>>;
    const std::tuple<const char *, Files, qint64> cases[] {
        { "no groups", {}, 8192 },
        { "a limit above the program's own group, which is full of caches",
          { { "proc/self/cgroup", "0::/user/app\n" },
            { "sys/fs/cgroup/user/app/memory.max", "max\n" },
            { "sys/fs/cgroup/user/memory.max", "5000\n" },
            { "sys/fs/cgroup/user/memory.current", "4900\n" },
            { "sys/fs/cgroup/user/memory.stat", "anon 4000\nfile 900\ninactive_file 500\nactive_file 200\n" } },
          800 },
        { "a limit beyond the machine",
          { { "proc/self/cgroup", "0::/\n" }, { "sys/fs/cgroup/memory.max", "99999\n" } },
          8192 },
        { "the older version, in a container",
          { { "proc/self/cgroup", "5:cpu,cpuacct:/other\n4:memory:/host/name\n0::/\n" },
            { "sys/fs/cgroup/memory/other/memory.limit_in_bytes", "1\n" },
            { "sys/fs/cgroup/memory/memory.limit_in_bytes", "3000\n" },
            { "sys/fs/cgroup/memory/memory.usage_in_bytes", "1000\n" },
            { "sys/fs/cgroup/memory/memory.stat", "inactive_file 1\ntotal_inactive_file 50\n" } },
          2050 },
        { "the older version without a limit",
          { { "proc/self/cgroup", "4:memory:/\n" },
            { "sys/fs/cgroup/memory/memory.limit_in_bytes", "9223372036854771712\n" },
            { "sys/fs/cgroup/memory/memory.stat", "total_inactive_file 9000\n" } },
          8192 },
    };
    for (const auto &[name, files, expected] : cases) {
        const QDir root(TestRun::makeFolder());
        for (const auto &[path, content] :
             files + Files { { "proc/meminfo", "MemFree:   1 kB\nMemAvailable:   8 kB\nSwapFree:   99 kB\n" } }) {
            root.mkpath(QFileInfo(path).path());
            writeFileAtomically(root.filePath(path), content);
        }
        EXPECT_EQ(availableMemory(root.path()), expected) << name;
    }
}
