/*
 * Gives each test a text system that reads its language files from a temporary folder. The
 * constructor installs a property table for the thread before it registers the load callback and
 * the file paths, and the destructor destroys that table. A test writes its files first and then
 * calls Decode, which ticks until StoreResult has been called.
 */
#pragma once
#include "Base/Platform/Prop.h"
#include "Engine/Text/Text.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

#include <gtest/gtest.h>

#include <vector>

// An event context with string files on disk, which contain eight strings each.
class TextFixture {
public:
    static constexpr u32 TEXTS_PER_FILE = 8;

    explicit TextFixture(u32 fileCount = 2) {
        PropSetThreadTable(m_table);
        TextSetLoadCallback([](u32) {}, TEXTS_PER_FILE);
        std::vector<std::u16string> names;
        for (u32 i = 0; i < fileCount; ++i)
            names.push_back(m_folder.Path(i == 0 ? u"0" : u"1"));
        // Collected only once the names are complete, because growing the vector moves the strings
        // and can invalidate their pointers.
        std::vector<const char16_t*> pointers;
        for (const std::u16string& name : names)
            pointers.push_back(name.c_str());
        TextSetLanguageFiles(TextEnglish, fileCount, pointers.data());
    }
    ~TextFixture() { PropTableDestroy(m_table); }

    static std::string Entry(std::u16string_view text) {
        // The size includes the six bytes of the header, so two characters give 10. It is stored
        // with the low byte first, as are the characters.
        const size_t size = 6 + text.size() * 2;
        std::string entry{char(size), char(size >> 8), 0, 0, 16, 0};
        for (char16_t c : text)
            entry += {char(c), char(c >> 8)};
        return entry;
    }
    void WriteBytes(u32 file, const std::string& bytes) { m_folder.Write(std::to_string(file), bytes); }
    void WriteTexts(u32 file, const std::vector<std::u16string>& texts) {
        std::string bytes;
        for (const std::u16string& text : texts)
            bytes += Entry(text);
        WriteBytes(file, bytes);
    }

    struct Result {
        std::u16string text;
        u32 callCount = 0;
    };
    static void StoreResult(void* result, const char16_t* text) {
        static_cast<Result*>(result)->text = text;
        ++static_cast<Result*>(result)->callCount;
    }
    // Waits until the files have been loaded in the background.
    static void WaitFor(const Result& result) {
        // The limit makes a missing callback fail the check in Decode instead of hanging the test.
        for (u32 i = 0; i < 5000 && result.callCount == 0; ++i) {
            WaitForThreads();
            TextTick(1);
        }
    }
    static std::u16string Decode(const char16_t* encoded) {
        Result result;
        TextDecodeAsync(encoded, StoreResult, &result);
        WaitFor(result);
        EXPECT_EQ(result.callCount, 1u);
        // The result lives on this stack frame, so no request may refer to it after the return.
        TextCancelDecode(StoreResult, &result);
        return result.text;
    }

private:
    TestFolder m_folder;
    PropTable* m_table = PropTableCreate(PropEmpty);
};
