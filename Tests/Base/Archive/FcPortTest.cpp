/*
 * Checks that the client port is read back from the default archive, and that 6112 replaces a
 * stored value outside 1 to 65535. The archive is closed before its folder is deleted, since it's
 * declared later.
 */
#include "Base/Archive/FcPort.h"
#include "Base/rtl/File.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

TEST(FcPort, StoredPortIsUsedIfValid) {
    EXPECT_EQ(FcGetClientPort(), 6112u);
    const TestFolder folder;
    const HandlePtr<HArchive> archive(FileOpenArchive(folder.Path(u"a.dat").c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());
    const struct { u32 stored, read; } cases[] = {{40000, 40000}, {0, 6112}, {65536, 6112}, {80, 80}};
    for (const auto& c : cases) {
        FcStoreClientPort(c.stored);
        EXPECT_EQ(FcGetClientPort(), c.read);
    }
}
