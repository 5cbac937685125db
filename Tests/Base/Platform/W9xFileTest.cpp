/*
 * The tests open real files in a temporary folder and check the results of opening, the order of
 * queued requests, and the handling of errors. Requests return keys that can be waited for, and
 * those that ask for it also report to OnNotification, which appends them to the Notifications
 * object passed as the user pointer when the file was opened. Cases that end the program run in a
 * child process of the death tests.
 */
#include "Base/Platform/ExeIo.h"
#include "Host/HostThread.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/TestFolder.h"

#include <cstring>
#include <gtest/gtest.h>
#include <mutex>

namespace {

struct Notifications {
    std::mutex lock;
    std::vector<std::pair<ExeIoRequest, ExeIoNotification>> list;
};

// The user pointer must point to a Notifications object if a request can notify. The lock keeps
// the list intact if the call comes from another thread than the test's own.
void OnNotification(W9xFileObject*, ExeIoRequest request, const ExeIoNotification& note, void*& user) {
    auto& notifications = *static_cast<Notifications*>(user);
    const std::lock_guard locked(notifications.lock);
    notifications.list.push_back({request, note});
}

} // namespace

TEST(ExeIoFile, OpensForReadingIfWritingIsDenied) {
    const TestFolder folder;
    folder.Write("there", "12345");
    const std::u16string existing = folder.Path(u"there"), missing = folder.Path(u"missing"),
                         created = folder.Path(u"made");
    HostFile* otherFile = nullptr;
    // The flags read and write tell how another handle has the file open during the attempt.
    // Without flags, a file that can't be written is opened for reading, and the result is still
    // ExeIoSharing. With ExeIoOpenWrite the same conflict makes opening fail. The last case
    // creates its file, so the order matters only for cases that would use the same path.
    struct { const std::u16string& path; u32 flags; bool opens; u32 result; bool read, write; } cases[] = {
        {existing, 0, true, ExeIoOk, false, false},
        {existing, ExeIoOpenWrite | ExeIoOpenExisting, true, ExeIoOk, false, false},
        {existing, ExeIoOpenReadOnly, true, ExeIoSharing, false, false},
        {existing, 0, true, ExeIoSharing, true, false},                 // other processes only read the file
        {existing, ExeIoOpenWrite, false, ExeIoSharing, true, false},
        {existing, 0, false, ExeIoSharing, false, true},
        {missing, 0, false, ExeIoNotFound, false, false},
        {missing, ExeIoOpenWrite | ExeIoOpenExisting, false, ExeIoNotFound, false, false},
        {created, ExeIoOpenWrite, true, ExeIoOk, false, false},
    };
    for (const auto& c : cases) {
        if (c.read || c.write)
            otherFile =
                HostFileOpen(c.path.c_str(), c.read ? HostFileRead | HostFileShareRead : HostFileRead | HostFileWrite);
        // The value 99 differs from the expected results and sizes, so an output that isn't
        // written makes the test fail.
        u32 result = 99;
        u64 size = 99;
        W9xFileObject* file =
            ExeIoFileOpen(c.path.c_str(), OnNotification, result, c.flags, nullptr, &size, nullptr);
        EXPECT_EQ(file != nullptr, c.opens) << c.flags;
        EXPECT_EQ(result, c.result) << c.flags;
        if (file) {
            // The cases hold references, so comparing addresses tells which string was used. The
            // new file is empty, the existing one has the 5 bytes of "12345".
            EXPECT_EQ(size, &c.path == &created ? 0u : 5u);
            ExeIoFileClose(file);
        }
        // The exchange resets the pointer, so a handle isn't closed again in the next round.
        // Rounds without another handle pass null.
        HostFileClose(std::exchange(otherFile, nullptr));
    }
}

TEST(ExeIoFile, PerformsRequestsInOrderBeforeClosing) {
    const TestFolder folder;
    const std::u16string path = folder.Path(u"file");
    Notifications notifications;
    u32 result;
    W9xFileObject* file =
        ExeIoFileOpen(path.c_str(), OnNotification, result, ExeIoOpenWrite, &notifications, nullptr, nullptr);
    ASSERT_NE(file, nullptr);
    char data[8];
    std::vector<u32> keys;
    // The writes overlap: "ab" at 0, "bc" at 1 and "cd" at 2 give "abcd". They don't ask for
    // notifications, so none of them appears in the list.
    for (u32 i = 0; i < 3; ++i)
        keys.push_back(ExeIoFileWrite(file, &"abcd"[i], i, 2, 0, nullptr));
    keys.push_back(ExeIoFileNotify(file, true, &notifications));
    keys.push_back(ExeIoFileRead(file, data, 1, 8, ExeIoNotify, nullptr));
    // The size 3 cuts "abcd" to "abc". The read before it must still see the "d", which shows that
    // the two weren't swapped.
    keys.push_back(ExeIoFileFlush(file, true, 3, nullptr));
    ExeIoFileClose(file);
    EXPECT_TRUE(ExeIoFileWait(file, keys.back(), HostForever));
    // A timeout of 0 is enough, because the first request must be complete once the last one is.
    EXPECT_TRUE(ExeIoFileWait(file, keys.front(), 0));
    EXPECT_EQ(folder.Read("file"), "abc");
    EXPECT_EQ(std::memcmp(data, "bcd\0\0\0\0\0", 8), 0);

    // The list is read without the lock, so the notification of the flush has to arrive before the
    // wait for its key returns.
    ASSERT_EQ(notifications.list.size(), 3u);
    const ExeIoRequest order[] = {ExeIoRequest::Notice, ExeIoRequest::Read, ExeIoRequest::Flush};
    for (u32 i = 0; i < 3; ++i) {
        EXPECT_EQ(notifications.list[i].first, order[i]);
        EXPECT_EQ(notifications.list[i].second.key, keys[3 + i]);
        EXPECT_EQ(notifications.list[i].second.result, ExeIoOk);
    }
    EXPECT_EQ(notifications.list[0].second.parameter, &notifications);
}

// /proc/self/mem is the memory of this process. Its first page can't be read.
TEST(ExeIoFile, ReportsAndRemembersFailedRead) {
    Notifications notifications;
    u32 result;
    W9xFileObject* file =
        ExeIoFileOpen(u"\\proc\\self\\mem", OnNotification, result, ExeIoOpenReadOnly, &notifications, nullptr,
                      nullptr);
    ASSERT_NE(file, nullptr);
    // The bytes start as 1 to show that a failed read clears the buffer.
    char data[4] = {1, 1, 1, 1};
    EXPECT_TRUE(ExeIoFileWait(file, ExeIoFileRead(file, data, 0, 4, ExeIoNotify, nullptr), HostForever));
    EXPECT_EQ(data[0] | data[3], 0);
    EXPECT_EQ(notifications.list.at(0).second.result, ExeIoBadPath);
    // With ExeIoSynchronous the call returns the result of the read, not a key.
    EXPECT_EQ(ExeIoFileRead(file, data, 0, 4, ExeIoSynchronous, nullptr), ExeIoBadPath);
    EXPECT_EQ(ExeIoFileError(file), ExeIoBadPath);
    ExeIoFileClose(file);
}

TEST(ExeIoFileDeathTest, FullDiskEndsProgram) {
    const TestFolder folder;
    // The full disk is simulated inside the child process, so other tests aren't affected.
    // Reaching exit(0) would mean that the failed write went unnoticed, and the expected code 1
    // would not match.
    EXPECT_EXIT({
        u32 result;
        W9xFileObject* file =
            ExeIoFileOpen(folder.Path(u"f").c_str(), OnNotification, result, ExeIoOpenWrite, nullptr, nullptr, nullptr);
        HostTestDiskFull(true);
        ExeIoFileWait(file, ExeIoFileWrite(file, "x", 0, 1, 0, nullptr), HostForever);
        std::exit(0);
    }, testing::ExitedWithCode(1), "");
    EXPECT_EXIT({
        u32 result;
        ExeIoFileOpen(u"not\\full", OnNotification, result, 0, nullptr, nullptr, nullptr);
    }, testing::ExitedWithCode(1), "IsFullPath");
}
