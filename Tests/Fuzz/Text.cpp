/*
 * Reads arbitrary bytes as a string file, or as an encoded string that is decoded in four
 * variants. Encoded strings refer to a small set of texts that LoadTexts writes to a file and
 * loads before the first decoding. From then on decoding is expected to finish within the call,
 * which the count of callbacks checks.
 */
#include "Engine/Text/TextFile.h"
#include "Engine/Text/TextFixup.h"
#include "Tests/Host/TestFolder.h"

#include <chrono>
#include <cstring>
#include <thread>

// Reads a string file with the rules of any language, or an encoded string from a server. The first byte selects which.

constexpr u32 TEXTS_PER_FILE = 8;

static void ReadStringFile(std::span<const u8> data, u32 language) {
    // When there is an entry, data isn't empty, so data[0] can be read. It is the second byte of
    // the input and serves both as file content and as a flag.
    for (const std::span<const u8> entry : TextSplitFile(data, language, 0, 16)) {
        TArray<char16_t> text, rendered;
        if (!TextUnpack(entry, data[0] % 2, text))
            continue;
        // TextFixupRender gets a pointer without a length, so the text needs a terminating null.
        text.Add(0);
        TextFixupRender(text.Data(), rendered, language, data[0] % 2);
    }
}

// Loads the strings that the encoded strings can use. They insert values, have grammatical marks and can grow.
static void LoadTexts() {
    static const TestFolder folder;
    // As many texts as TEXTS_PER_FILE says. The second inserts one argument twice, so nesting it
    // makes the result grow, and the last ends in an open bracket.
    const std::u16string_view texts[] = {
        u"?",
        u"%str1%%str1%%str2%",
        u"[the] %num1% %str1%[s] [un] [f]%str2%",
        u"[ein] %num1% [m]%str1%[er]",
        u"[il] %str1%[hi]",
        u"%str1%[이가] <a=%num2%>%str3%</a>",
        u"[proper]%str1%[f:\"%str2%\"]",
        u"\\%%str1%[",
    };
    std::string bytes;
    for (std::u16string_view text : texts) {
        // Counts the header and two bytes per character, and is stored low byte first.
        const size_t size = TextEntryHeader + text.size() * 2;
        bytes += {char(size), char(size >> 8), 0, 0, 16, 0};
        bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * 2);
    }
    folder.Write("texts", bytes);
    static const std::u16string path = folder.Path(u"texts");
    const char16_t* name = path.c_str();
    TextSetLoadCallback([](u32) {}, TEXTS_PER_FILE);
    TextSetLanguageFiles(TextEnglish, 1, &name);
    static bool isLoaded = false;
    TextDecodeAsync(TextEncodeId(0), [](void*, const char16_t*) { isLoaded = true; }, nullptr);
    // Loading finishes in ticks, so the loop drives them until the callback has run.
    while (!isLoaded) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        TextTick(1);
    }
}

static void ReadEncodedString(const std::u16string& encoded, u32 language) {
    static const bool areTextsLoaded = (LoadTexts(), true);
    static u32 decodedCount;
    const u32 previousCount = decodedCount;
    const TextDecodeProc onDecoded = [](void*, const char16_t*) { ++decodedCount; };
    TextSetLanguage(areTextsLoaded ? language : 0);
    TextSetGender(language % 2);

    const char16_t* mapped =
        TextMapArgs(encoded.c_str(), TextPlayer1, TextPlayer3, [](u32 arg) { return arg ? u"\x101" : nullptr; });
    TextDecodeAsync(encoded.c_str(), onDecoded, nullptr);
    TextDecodeAsync(mapped, onDecoded, nullptr);
    TextDecodeAsync(TextConcat(mapped, encoded.c_str()), onDecoded, nullptr);
    TextDecodeAsync(TextEncodeCodedArgs(encoded.c_str(), {{TextNum1, 1}, {TextEncoded1, mapped}}), onDecoded, nullptr);
    // Four calls must have led to four callbacks by now; a late or missing one fails.
    ASSERT(decodedCount == previousCount + 4);
    TextTrimTempBuffers();
}

static std::u16string ToWords(const u8* data, size_t size) {
    // An odd last byte is dropped: 7 bytes give 3 characters.
    std::u16string words(size / 2, u'\0');
    std::memcpy(words.data(), data, size / 2 * 2);
    return words;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (size < 2)
        return 0;
    const u32 language = data[0] % TextLanguages;
    if (data[0] >= 128)
        ReadStringFile({data + 1, size - 1}, language);
    else
        ReadEncodedString(ToWords(data + 1, size - 1), language);
    return 0;
}
