#pragma once
#include "Base/rtl/File.h"
#include "Base/rtl/FileWait.h"

#include <gtest/gtest.h>

// Takes a file out of the default archive, into which it comes back later.
class LateFile {
public:
    explicit LateFile(u32 fileId) : m_id(fileId) {
        EXPECT_TRUE(ExeFileLinkId(FileGetBacking(nullptr), m_id | HIDDEN, m_id));
        EXPECT_TRUE(ExeFileDeleteId(FileGetBacking(nullptr), m_id));
    }
    void Arrives() const {
        IsWritten();
        while (FileTellArrivals()) {}
    }
    void IsWritten() const {            // one can open it before those who wait are told
        EXPECT_TRUE(ExeFileLinkId(FileGetBacking(nullptr), m_id, m_id | HIDDEN));
        FileHasArrived(m_id);
    }

private:
    static constexpr u32 HIDDEN = 0x0800'0000;
    const u32 m_id;
};
