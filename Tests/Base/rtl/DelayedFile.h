#pragma once
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"

#include <gtest/gtest.h>

// Removes a file from the default archive, to simulate one that is downloaded later.
class DelayedFile {
public:
    explicit DelayedFile(u32 fileId) : m_id(fileId) {
        EXPECT_TRUE(ExeFileLinkId(FileGetBacking(nullptr), m_id | HIDDEN, m_id));
        EXPECT_TRUE(ExeFileDeleteId(FileGetBacking(nullptr), m_id));
    }
    void Arrive() const {
        Write();
        while (FileNotifyArrivals()) {}
    }
    void Write() const {                // without notifying MissingFiles yet
        EXPECT_TRUE(ExeFileLinkId(FileGetBacking(nullptr), m_id, m_id | HIDDEN));
        FileMarkArrived(m_id);
    }

private:
    static constexpr u32 HIDDEN = 0x0800'0000;
    const u32 m_id;
};
