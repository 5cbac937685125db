/*
 * Times the client's text decoding against ICU for the same sentence. CompareWithIcu writes a
 * small text file, waits until the client decodes the expected result from it, and then lets both
 * sides produce the sentence many times. The client's results arrive in s_decodedText, which the
 * callback OnTextDecoded fills.
 */
#include "Base/Platform/Prop.h"
#include "Bench/Compare.h"
#include "Engine/Text/TextFile.h"
#include "Tests/Host/TestFolder.h"

#include <chrono>
#include <thread>
#include <unicode/msgfmt.h>

// Decoding encoded strings is compared with ICU's message formats, whose patterns are parsed before the measurement.

namespace {

constexpr u32 ROUNDS = 1000;

// Writes a text file. Each entry begins with its size, which must fit into a byte here, and has 16 bits for each
// character.
void LoadTexts(const TestFolder& folder, std::initializer_list<std::u16string_view> texts) {
    std::string bytes;
    for (std::u16string_view text : texts) {
        // The size includes the header: "Options" adds 14 bytes to it.
        bytes += {char(TextEntryHeader + text.size() * 2), 0, 0, 0, 16, 0};
        bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * 2);
    }
    folder.Write("texts", bytes);
    const std::u16string path = folder.Path(u"texts");
    const char16_t* name = path.c_str();
    TextSetLoadCallback([](u32) {}, 1024);
    TextSetLanguageFiles(TextEnglish, 1, &name);
}

std::u16string s_decodedText;
void OnTextDecoded(void*, const char16_t* text) { s_decodedText = text; }

void CompareWithIcu(benchmark::State& state, const char16_t* text, const char16_t* icuPattern,
                    const char16_t* expected) {
    const TestFolder folder;
    PropTable* properties = PropTableCreate(PropEmpty);
    PropSetThreadTable(properties);
    // Entry 1 is just %str1%, so the place name passes through a nested encoded string before it
    // fills the %str1% of entry 0.
    LoadTexts(folder, {text, u"%str1%"});
    const std::u16string encodedString = TextEncodeIdArgs(
        0, {{TextNum1, 1234}, {TextEncoded1, TextEncodeIdArgs(1, {{TextStr1, u"Lisbon"}})}, {TextStr2, u"Ann"}});
    // Strings are loaded asynchronously, so wait until the result is complete.
    while (s_decodedText != expected) {
        TextDecodeAsync(encodedString.c_str(), OnTextDecoded, nullptr);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        TextTick(1);
    }

    UErrorCode error = U_ZERO_ERROR;
    // ICU calls do nothing once the error code holds a failure, so one check at the end covers
    // both parsing and formatting.
    const icu::MessageFormat format(icuPattern, icu::Locale::getUS(), error);
    const icu::Formattable icuValues[] = {1234, icu::UnicodeString(u"Lisbon"), icu::UnicodeString(u"Ann")};
    icu::UnicodeString theirs;
    BenchCompare(state, [&] {
        for (u32 i = 0; i < ROUNDS; ++i)
            TextDecodeAsync(encodedString.c_str(), OnTextDecoded, nullptr);
    }, [&] {
        for (u32 i = 0; i < ROUNDS; ++i) {
            icu::FieldPosition position;
            // The format call appends to the string, so it has to be emptied first.
            theirs.remove();
            format.format(icuValues, 3, theirs, position, error);
        }
    });
    // The comparison counts only if both sides ended with the expected text.
    if (U_FAILURE(error) || theirs != icu::UnicodeString(expected) || s_decodedText != expected)
        state.SkipWithError("the texts differ");
    state.SetItemsProcessed(state.iterations() * ROUNDS);
    PropTableDestroy(properties);
}

void TextPlain(benchmark::State& state) {
    CompareWithIcu(state, u"Options", u"Options", u"Options");
}
BENCHMARK(TextPlain)->UseManualTime();

// [s] depends on the number, while [the] and [proper] leave nothing in the expected text. The ICU
// pattern uses value 0 twice, for the number and for the plural.
void TextWithValues(benchmark::State& state) {
    CompareWithIcu(state, u"%str2% sold %num1% sword[s] in [the] [proper]%str1%.",
                   u"{2} sold {0,number} {0,plural,one{sword}other{swords}} in {1}.",
                   u"Ann sold 1,234 swords in Lisbon.");
}
BENCHMARK(TextWithValues)->UseManualTime();

}  // namespace
