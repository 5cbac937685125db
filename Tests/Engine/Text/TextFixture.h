#pragma once
#include "Base/Platform/Prop.h"
#include "Engine/Text/Text.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

// An event context with string files on disk that contain eight texts each.
class TextFixture {
public:
    static constexpr u32 perFile = 8;

    explicit TextFixture(u32 files = 2) {
        PropSetThreadTable(m_table);
        TextSetLoadCallback([](u32) {}, perFile);
        std::vector<std::u16string> names;
        for (u32 i = 0; i < files; ++i)
            names.push_back(m_folder.Path(i == 0 ? u"0" : u"1"));
        std::vector<const char16_t*> pointers;
        for (const std::u16string& name : names)
            pointers.push_back(name.c_str());
        TextSetLanguageFiles(TextEnglish, files, pointers.data());
    }
    ~TextFixture() { PropTableDestroy(m_table); }

    static std::string Entry(std::u16string_view text) {
        const size_t size = 6 + text.size() * 2;
        std::string entry{char(size), char(size >> 8), 0, 0, 16, 0};
        for (char16_t c : text)
            entry += {char(c), char(c >> 8)};
        return entry;
    }
    void WriteBytes(u32 number, const std::string& bytes) { m_folder.Write(std::to_string(number), bytes); }
    void WriteTexts(u32 number, const std::vector<std::u16string>& texts) {
        std::string bytes;
        for (const std::u16string& text : texts)
            bytes += Entry(text);
        WriteBytes(number, bytes);
    }

    struct Answer {
        std::u16string text;
        u32 count = 0;
    };
    static void Take(void* answer, const char16_t* text) {
        static_cast<Answer*>(answer)->text = text;
        ++static_cast<Answer*>(answer)->count;
    }
    // Files are loaded in the background.
    static void WaitFor(const Answer& answer) {
        for (u32 i = 0; i < 5000 && answer.count == 0; ++i) {
            WaitForThreads();
            TextTick(1);
        }
    }
    static std::u16string Decode(const char16_t* coded) {
        Answer answer;
        TextDecodeAsync(coded, Take, &answer);
        WaitFor(answer);
        EXPECT_EQ(answer.count, 1u);
        TextCancelDecode(Take, &answer);
        return answer.text;
    }

private:
    TestFolder m_folder;
    PropTable* m_table = PropTableCreate(PropEmpty);
};
