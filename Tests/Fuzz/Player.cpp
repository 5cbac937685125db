/*
 * Turns bytes into stored preferences, character summaries or template codes, and writes back what
 * was read. For templates it also checks that the new code decodes to an equal template.
 */
#include "Base/Platform/PrState.h"
#include "Game/Client/AcctTemplate.h"
#include "Game/Client/CharSummary.h"
#include "Tests/Fuzz/Fuzz.h"

// Data of a player that servers store, and templates that players exchange.

static void ReadPreferences(PrStore store, Bytes body) {
    // The store is written whatever the reading returned, so a rejected record exercises the
    // writer, too.
    PrReadRecord(store, u32(body.size()), body.data());
    TArray<u8> out;
    PrWriteRecord(store, out);
}

static void DecodeTemplates(Bytes body) {
    constexpr char16_t alphabet[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::u16string text;
    // Bytes below 0xF0 become a character of the alphabet: 65 gives 65 % 64 = 1, a B. The 16
    // values from 0xF0 up stay as they are and put characters outside the alphabet into the text.
    for (u8 byte : body)
        text += byte < 0xF0 ? alphabet[byte % 64] : char16_t(byte);
    TArray<char16_t> code;
    SkillTemplate skills, sameSkills;
    if (AcctTemplateDecodeSkill(text.c_str(), skills)) {
        AcctTemplateEncodeSkill(skills, code);
        // Compares templates and not texts, because different texts can decode to the same
        // template.
        ASSERT(AcctTemplateDecodeSkill(code.Data(), sameSkills) && sameSkills == skills);
        AcctTemplateDropSecondaryIfIdle(skills);
    }
    EquipmentTemplate items, sameItems;
    code.Clear();
    if (AcctTemplateDecodeEquipment(text.c_str(), items)) {
        AcctTemplateEncodeEquipment(items, code);
        ASSERT(AcctTemplateDecodeEquipment(code.Data(), sameItems) && sameItems == items);
    }
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    return FuzzOneOf({[](Bytes body) { ReadPreferences(PrStore::Character, body); },
                      [](Bytes body) { ReadPreferences(PrStore::Account, body); },
                      [](Bytes body) {
                          if (CharSummary summary; CharSummaryDecode(body, summary))
                              CharSummaryEncode(summary);
                      },
                      DecodeTemplates},
                     data, size);
}
